/*
 * Takes a batch of garments and base photos through masking, ordering, a kill and a change of
 * price. The first test checks that base photos are uploaded only with their faces masked; the
 * next kills the client between request and reply, once for each of two models, and counts charges
 * and files. The last looks at the price while the service is still working it out. The tests
 * build on each other: the garments and the first base photo are added once, and later tests use
 * the form as it was left. Counts are therefore taken relative to what was already sent and saved.
 */
import './ownDisplay';
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const picture = (name: string) => join(projectRoot, `service/pictures/${name}.webp`);
const [standing, walking] = [picture('poses/model-stand'), picture('poses/model-walk')] as const;
const garments = ['garment', 'garment2'].map(picture);
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');
/** Each detection loads its model anew, which is slow on a busy machine. */
const SLOW = { timeout: 120_000 };

let client: TestClient;
const {
  axeViolations,
  button,
  inPage,
  openPage,
  order,
  requests,
  savedFiles,
  screenshots,
  unreachableControls,
} = drive(() => client);
const field = (label: string) => client.page.getByLabel(label, { exact: true });
const focused = () => client.page.evaluate(() => document.activeElement?.textContent);
/**
 * Waits for one of the labels that the button has at rest; it goes by another while work is under
 * way.
 */
const idle = () => button(/^(开始生成|添加服装和底图)/).waitFor(SLOW);
/**
 * Waits for the shown count after setting the files, so that the next step doesn't start before
 * the form has taken them.
 */
async function add(chooser: string, paths: string[], count: string) {
  await idle();
  await field(chooser).setInputFiles(paths);
  await field('换装参考图').getByText(count, { exact: true }).waitFor();
}

beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
  await openPage('批量换装');
  await add('本地批量添加衣服', garments, '已选 2 张');
  await add('本地批量添加模特', [standing], '已选 1 张');
});
afterAll(() => client?.close());

test('with a face photo, base photos leave only masked, and poses are grouped on this computer', async () => {
  const { page } = client;
  // Gathers the address of every request that the page makes from here on, for the checks on where
  // the detection gets its data.
  const addresses: string[] = [];
  page.on('request', (request) => addresses.push(request.url()));
  const couple = join(client.root, 'couple.png');
  // Two figures of 600 by 800 go side by side, at 0 and at 600, into one photo of 1200 by 800 that
  // has two faces.
  const figures = await Promise.all(
    [standing, walking].map((path) => sharp(path).resize(600, 800).toBuffer()),
  );
  await sharp({ create: { width: 1200, height: 800, channels: 3, background: '#fff' } })
    .composite(figures.map((input, index) => ({ input, left: index * 600, top: 0 })))
    .toFile(couple);
  await add('本地批量添加模特', [couple, picture('w-mug')], '已选 3 张');
  await add('本地选择指定脸', [picture('poses/model-sit')], '更换');

  await button('管理换装底图').click();
  await page.getByText('请框选脸部').waitFor(SLOW);
  expect(await focused()).toBe('添加底图');
  await screenshots('base-photos');
  expect(await axeViolations()).toEqual([]);
  const boxes = page.getByAltText('本地底图原图').locator('~ span');
  // The first photo shows one person and the second two, so the editor must open with one box and
  // then with two.
  for (const [index, count] of [1, 2].entries()) {
    await button('已打码 · 调整').nth(index).click();
    await expect.poll(() => boxes.count()).toBe(count);
    await screenshots('mask-editor');
    await button('取消').click();
    // Closing the editor has to give the focus back to the button that opened it.
    await expect.poll(focused).toBe('已打码 · 调整');
  }
  await button('关闭底图管理').click();

  await field('统一张数').fill('3');
  await field('优先避开重复姿势').check();
  // Two garments at three pictures each make the six on the button.
  await button('开始生成（6 张）').click();
  await page.getByText('请先完成底图「w-mug.webp」的人脸打码').waitFor(SLOW);
  // The hashes of the files that the service received; requests without an upload add nothing.
  const uploads = async () =>
    (await requests()).flatMap(({ upload }) => (upload?.sha256 ? [upload.sha256] : []));
  // One base photo without a mask holds back the whole batch, including the garments and the
  // photos that are already masked.
  expect(await uploads()).toEqual([]);
  // The groups come from the browser's own storage. Only the photo with a single figure has a
  // detected pose; the couple and the mug have none.
  const poseStatuses = await page.evaluate(() => {
    const key = Object.keys(localStorage).find((name) => name.startsWith('orvx.outfit.workspace.')) ?? '';
    return Object.values<{ status: string }>(JSON.parse(localStorage[key]).poseGroups).map(
      ({ status }) => status,
    );
  });
  expect(poseStatuses).toEqual(['detected', 'unrecognized', 'unrecognized']);
  expect(addresses.some((address) => address.endsWith('.task'))).toBe(true);
  // Only http and https addresses are looked at, since blob and data addresses don't leave the
  // page. Whatever is left went to another host.
  expect(
    addresses.filter(
      (address) => /^https?:/.test(address) && !address.startsWith('http://orvanta.localhost'),
    ),
  ).toEqual([]);

  await idle();
  await button('管理换装底图').click();
  await button('手动框脸').click();
  const photo = page.getByAltText('本地底图原图');
  // A click without a drag must not leave a box of no size.
  await photo.click({ position: { x: 200, y: 200 } });
  expect(await boxes.count()).toBe(0);
  // By keyboard, Enter starts a box, the arrows stretch it and a second Enter sets it. The round
  // after this ends with Escape and is dropped, so one box remains.
  for (const key of ['Enter', 'ArrowRight', 'ArrowDown', 'Enter']) await field('框选人脸').press(key);
  for (const key of ['Enter', 'ArrowRight', 'Escape']) await field('框选人脸').press(key);
  expect(await boxes.count()).toBe(1);
  await button('撤销上一处').click();
  // Drawn from the lower right to the upper left, from 200, 200 to 80, 60, so a box must also work
  // when its end lies before its start.
  await photo.dragTo(photo, { sourcePosition: { x: 200, y: 200 }, targetPosition: { x: 80, y: 60 } });
  expect(await axeViolations()).toEqual([]);
  await button('应用打码').click();
  await expect.poll(() => button('已打码 · 调整').count()).toBe(3);
  // Fetches the shown previews inside the page, where their addresses are valid. The bytes come
  // back as plain arrays because `evaluate` passes serialized values, and are turned into
  // `Uint8Array` again below.
  const previews = await field('模特素材')
    .locator('img')
    .evaluateAll((images: HTMLImageElement[]) =>
      Promise.all(images.map(async ({ src }) => [...new Uint8Array(await (await fetch(src)).arrayBuffer())])),
    );
  const masked = previews.map((bytes) => Uint8Array.from(bytes));
  await button('关闭底图管理').click();

  // The mosaic changes the head, in the upper half, and nothing below.
  const [before, after] = await Promise.all(
    [standing, masked[0]].map((image) => sharp(image).greyscale().raw().toBuffer()),
  );
  // The threshold of 50 grey levels passes over the small differences that a new encoding brings.
  const changed = [...(before ?? []).entries()].filter(
    ([at, grey]) => Math.abs(grey - (after?.[at] ?? 0)) > 50,
  );
  expect(changed.length).toBeGreaterThan(200);
  // The raw values run from the top row to the bottom one. If the last changed offset is below
  // half the length, the lower half is as it was.
  expect(changed.at(-1)?.[0]).toBeLessThan((before?.length ?? 0) / 2);

  // The second click of the pair must not order: six files and six submissions are all that may
  // follow.
  await button('开始生成（6 张）').dblclick();
  await expect.poll(() => savedFiles(), SLOW).toHaveLength(6);
  const unchanged = [...garments, picture('poses/model-sit')].map((path) => readFileSync(path));
  // Three files go out as they are, the two garments and the face photo, and three as masked. An
  // unmasked base photo would bring a hash that is not in the list. Both sides are sorted, as the
  // order of uploads doesn't matter.
  expect((await uploads()).sort()).toEqual([...unchanged, ...masked].map(sha256).sort());
  expect(await submissions(client)).toEqual(Array(6).fill(PAID_ONCE));
  await screenshots('page');
  expect([await axeViolations(), await unreachableControls()]).toEqual([[], []]);
  await button('移除指定模特').click();
});

test.each(['image_gpt_2_5', 'image_nanoBanana2'])(
  'killed while sending to %s, each accepted request is charged once and saved, and a press orders the rest',
  async (model) => {
    // Both models run on the same client, so each run counts from what the earlier ones left.
    const [sentBefore, filesBefore] = [(await submissions(client)).length, savedFiles().length];
    const sent = async () => (await submissions(client)).slice(sentBefore);
    await order('replyLost');
    // The first two requests are not delayed, and those after them are held. This leaves requests
    // that the service has accepted and the client knows no result of.
    await order('replyLate', { value: 600, skip: 2, times: 0 });
    await idle();
    await field('优先避开重复姿势').uncheck();
    await field('换装生成模型').selectOption(model);
    await field('统一张数').fill('5');
    await button('开始生成（10 张）').click();
    // Two replies, then four requests that wait for theirs.
    await expect.poll(sent, SLOW).toHaveLength(6);
    await client.kill();
    // Removed before the new start, or the replies would be held back again while the client
    // recovers.
    await client.control('DELETE', '/scenarios', {});
    await client.start();
    await signInAgain(client);
    // All six accepted pictures arrive after the login alone, without a press.
    await expect.poll(() => savedFiles(), SLOW).toHaveLength(filesBefore + 6);

    await openPage('批量换装');
    await inPage('[aria-label=后台任务]').waitFor({ state: 'detached' });
    // Still six, so the recovery fetched the results and ordered nothing anew. Of the ten wanted,
    // four remain.
    expect(await sent()).toEqual(Array(6).fill(PAID_ONCE));
    await client.page.getByText('本次只生成 4 张，其余 6 张不重复生成').waitFor();
    await screenshots(`rest-${model}`);
    await button('开始生成（4 张）').click();
    await expect.poll(() => savedFiles(), SLOW).toHaveLength(filesBefore + 10);
    expect(await sent()).toEqual(Array(10).fill(PAID_ONCE));
    // `nth` counts from 0, so this waits for the fourth card.
    await inPage('article').getByText('已重新生成').nth(3).waitFor();
  },
  300_000,
);

test('while a price is asked for, its place says so, and the button beside it stays where it is', async () => {
  await idle();
  await field('换装生成模型').selectOption('image_nanoBanana2');
  await field('统一张数').fill('1');
  // Delays the quote alone, so that the time without a price is long enough to be looked at.
  await order('replyLate', { match: { path: '/client/generation/quote' }, value: 2, times: 0 });
  await field('换装图片清晰度').selectOption('4K');
  await inPage().getByText('等待服务端报价').waitFor();
  const place = await button('开始生成（2 张）').boundingBox();
  await inPage().getByText('3.2 点').waitFor();
  // The same box before and after means that a press aimed during the wait still meets this
  // button.
  expect(await button('开始生成（2 张）').boundingBox()).toEqual(place);

  // Keeps the tasks unfinished, so that the button for a further batch can be checked while they
  // run.
  await order('finishAfter', { value: 600, times: 0 });
  await button('开始生成（2 张）').click();
  await button('再生成一批（3.2 点）').waitFor();
  await field('换装图片清晰度').selectOption('1K');
  await inPage().getByText('1.6 点').waitFor();
  await field('换装图片清晰度').selectOption('4K');
  // Back at 4K, the 1.6 of 1K must not stay beside the new choice: the button shows the price as
  // pending until 3.2 is quoted.
  await button('再生成一批（待报价）').waitFor();
  await button('再生成一批（3.2 点）').waitFor();
});
