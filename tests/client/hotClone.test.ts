/*
 * Tests the page that turns one own product and several reference pictures into one file per
 * reference. The page is reached through a notice, which `beforeAll` posts before signing in, and
 * `openByNotice` is used again after a restart. The tests build on each other: the first leaves
 * three references and one product chosen, and both runs of the second order with them.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

/** The second is the user's own. */
const pictures = ['stack-tumbler', 'w-tumbler', 'stone-tumbler', 'beach-tumbler'].map((name) =>
  join(projectRoot, `pages/public/showcase/v6/${name}.jpg`),
);

let client: TestClient;
const { button, chooseFiles, inPage, order, savedFiles } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
  await client.control('POST', '/notices', { title: '爆款复刻上新', action_page: 'hot_clone' });
  await signIn(client);
  await openByNotice();
});
afterAll(() => client?.close());

const files = () => savedFiles(/hot_clone.*\.jpg$/);

/** No menu leads to this page. */
async function openByNotice(): Promise<void> {
  await button('通知').click();
  await client.page.getByText('爆款复刻上新').click();
  // Either sign will do: the empty text on the first visit, or a task card when orders have been
  // made before.
  await client.page.getByText('暂无爆款复刻任务').or(inPage('article').first()).waitFor();
}

const tiles = (...labels: string[]) =>
  expect
    .poll(() => client.page.getByText(/^@.+图\d$/).allInnerTexts())
    .toEqual(labels.map((label) => `@${label}`));

test('the tiles say which picture is the own product, also after one has gone', async () => {
  await chooseFiles(pictures);
  await tiles('参考图1', '商品图1', '参考图2', '参考图3');
  await button('删除商品图1').click();
  // The picture now in second place takes over as the product, and the references are counted anew
  // without a gap.
  await tiles('参考图1', '商品图1', '参考图2');
  await button('删除参考图1').click();
  // The role stays with its picture: the product keeps its label although it has moved to first
  // place, and isn't handed to the second.
  await tiles('商品图1', '参考图1');
  await chooseFiles(pictures.slice(1, 3));
  await tiles('商品图1', '参考图1', '参考图2', '参考图3');
});

test.each([
  ['image_gpt_2_5', '3 点'],
  ['image_gpt', '2.4 点'],
])('three references and one product give three files with %s, for %s', async (model, price) => {
  // Both models run on one client, so files and submissions are counted from where the previous
  // run ended.
  const [before, sent] = [files().length, (await submissions(client)).length];
  await client.page.getByLabel('模型', { exact: true }).selectOption(model);
  await client.page.getByText(price, { exact: true }).waitFor();
  await order('replyLost');
  await button('开始生成').click();
  await expect.poll(async () => (await submissions(client)).length - sent).toBe(3);
  if (model === 'image_gpt') {
    // What became of a lost reply is asked at the next start at the latest.
    await client.restart();
    await signInAgain(client);
    // The restart leaves the page, and it can be opened again only by the notice.
    await openByNotice();
  }
  await expect.poll(files).toHaveLength(before + 3);
  expect((await submissions(client)).slice(sent)).toEqual([PAID_ONCE, PAID_ONCE, PAID_ONCE]);
});
