/*
 * Orders pictures for two quantities through the form and compares three things: the files saved,
 * the service's record of each submission, and the cards on the page. The tests share one
 * signed-in client, so `fillForm` notes what exists beforehand and hands back functions that give
 * only what came later. The card counts do include earlier runs and therefore depend on the order
 * of the tests.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const photo = (name: string) => join(projectRoot, `pages/public/showcase/v6/${name}.jpg`);
/**
 * A charge that was given back: one charge less one refund makes `paid` 0.
 */
const REFUNDED = { ...PAID_ONCE, paid: 0 };

let client: TestClient;
const { axeViolations, button, inPage, openPage, order, savedFiles, screenshots, unreachableControls } =
  drive(() => client);
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
  await openPage('SKU 图片生成');
});
afterAll(() => client?.close());

/** Fills in two quantities, and returns what has been saved and submitted since. */
async function fillForm(model: string) {
  const [files, sent] = [savedFiles(), await submissions(client)];
  await client.page.getByLabel('商品图', { exact: true }).setInputFiles(photo('mug'));
  await client.page.getByLabel('两支装', { exact: true }).check();
  await client.page.getByLabel('图片模型').selectOption(model);
  return {
    files: () => savedFiles().filter((name) => !files.includes(name)),
    sent: async () => (await submissions(client)).slice(sent.length),
  };
}

test.each(['image_gpt', 'image_gpt_2_5'])(
  '%s: two quantities give two files, and a failing one does not lose the other',
  async (model) => {
    const { files, sent } = await fillForm(model);
    await client.page.getByLabel('风格参考图').setInputFiles(photo('leaf'));
    // The second click of the pair must not order again: two submissions are expected, not four.
    await button(/生成 SKU 图$/).dblclick();
    await expect.poll(files).toHaveLength(2);
    expect(await sent()).toEqual([PAID_ONCE, PAID_ONCE]);

    // A press at the moment of the end doesn't order the finished pictures again.
    await client.page.getByText(/图片已生成过/).waitFor();
    // Waits until that protection has passed; a click made sooner could be ignored.
    await client.page.waitForTimeout(3_100);
    // One failure for two submissions: the first is refunded, the second adds a single file to the
    // two already there.
    await order('taskFailed');
    await button(/生成 SKU 图$/).click();
    await expect.poll(files).toHaveLength(3);
    await expect.poll(sent).toEqual([PAID_ONCE, PAID_ONCE, REFUNDED, PAID_ONCE]);
    await inPage('article').getByText('生成失败').first().waitFor();
    // Two presses with two quantities make 4 cards for each model, and the second model's run
    // finds the first one's 4 still there.
    expect(await inPage('article').count()).toBe(model === 'image_gpt' ? 4 : 8);
    await screenshots(`sku-${model}`);
    expect(await axeViolations()).toEqual([]);
    expect(await unreachableControls()).toEqual([]);
  },
);

test('after a lost reply and a kill, each legacy quantity is saved and was paid once', async () => {
  const { files, sent } = await fillForm('image_gpt');
  // Both faults are ordered before the click, so that they meet the two submissions it sends.
  await order('replyLost');
  await order('replyLate', { value: 3 });
  await button(/生成 SKU 图$/).click();
  // Both are charged before the kill, so the restarted client has to recover paid work.
  await expect.poll(sent).toEqual([PAID_ONCE, PAID_ONCE]);
  // A change while they are being sent concerns the next ones.
  await client.page.getByLabel('画面风格').selectOption('电商白底 SKU 图');
  expect(await inPage('p').filter({ hasText: '将生成' }).innerText()).toBe('将生成：单支装、两支装');
  await client.kill();
  await client.start();
  await signInAgain(client);
  await expect.poll(files, { timeout: 90_000 }).toHaveLength(2);
  // The quantity is read from each file name; a name without one gives `undefined` and fails.
  expect(files().map((name) => /sku_image_(\d)件/.exec(name)?.[1])).toEqual(['1', '2']);
  // `received` is still 1, so nothing was sent again after the restart, not even under the same
  // id.
  expect(await sent()).toEqual([PAID_ONCE, PAID_ONCE]);
});
