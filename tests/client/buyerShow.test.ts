/*
 * Makes buyer shows on the single page and then in a batch of five rows, with one client for both.
 * Before a press, `order` makes chosen requests late, lost or failed; afterwards the messages, the
 * saved files and the payments are compared. Since the submissions of the first test are still
 * there, the second counts only those that match `buyer-row`.
 */
import './ownDisplay';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const photo = (name: string) => join(projectRoot, `pages/public/showcase/v6/${name}.jpg`);

let client: TestClient;
/**
 * The client is looked up at each use, since it doesn't exist yet when this line runs.
 */
const driver = drive(() => client);
const { button, chooseFiles, inPage, openPage, order, requests, savedFiles, screenshots } = driver;
const field = (label: string) => inPage().getByLabel(label, { exact: true });
const text = (words: string | RegExp) => inPage().getByText(words).first();
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
afterAll(() => client?.close());

async function expectAccessible(): Promise<void> {
  expect(await driver.axeViolations()).toEqual([]);
  expect(await driver.unreachableControls()).toEqual([]);
}

test('one photo gives the four quarters of the collage and a comment, each paid once', async () => {
  await openPage('买家秀生成');
  await field('商品图').setInputFiles(photo('mug'));
  await field('买家参考图（可选）').setInputFiles(photo('model-neutral'));
  await field('商品名称').fill('陶瓷马克杯');
  await field('母图清晰度').selectOption('1K');
  await order('replyLost');
  // Bound to its path, so that the failure meets the comment and not the set of pictures.
  await order('taskFailed', { match: { path: '/client/content' } });
  await button('生成 4 张买家秀').dblclick();
  await text('已保存 4 张买家秀').waitFor();
  // Asks again for the comment alone. Both buttons are pressed twice, and the three submissions
  // below show that the second press ordered nothing.
  await button('重新生成').dblclick();
  await expect.poll(() => field('买家秀评语').inputValue()).toContain('陶瓷马克杯');
  // The set, the comment that failed, and the one that was ordered instead.
  expect(await submissions(client)).toEqual([PAID_ONCE, { ...PAID_ONCE, paid: 0 }, PAID_ONCE]);

  const paths = savedFiles(/buyer_show\/.*\.jpg$/).map((name) => join(client.home, 'Pictures', name));
  // The sizes are read from the saved files, so a picture cut wrongly or left whole would be
  // noticed.
  const sizes = await Promise.all(paths.map((path) => sharp(path).metadata()));
  expect(sizes.map(({ width, height }) => `${width}x${height}`)).toEqual(Array(4).fill('432x576'));

  await button('一键复制').click();
  await text('评语已复制').waitFor();
  await screenshots('buyer-show');
  await expectAccessible();
});

test('five rows are stopped, cancelled, continued and retried; each is paid once', async () => {
  const sent = () => submissions(client, 'buyer-row');
  // A row saves its pictures in a folder of its own, so different folders count the finished rows.
  const folders = () => [...new Set(savedFiles(/buyer_show_batch_.*\.jpg$/).map(dirname))];
  await openPage('买家秀批量');
  await field('母图清晰度').selectOption('1K');
  await chooseFiles(['mug', 'lamp', 'leaf', 'hero', 'product-a'].map(photo));
  // Refused, as the rows have no product type yet.
  await button('开始生成 5 个任务').click();
  await text('请填写每行商品类型，也可批量填入空白项').waitFor();
  await field('批量商品类型').fill('家居');
  await button('填入空白商品类型').click();

  // The quotes are held back, so the stop comes before anything is sent.
  await order('replyLate', { match: { path: '/client/generation-v2/quote' }, value: 5, times: 0 });
  await button('开始生成 5 个任务').click();
  await button('停止后续任务').click();
  await text('已停止后续任务，未提交的行可继续生成').waitFor();
  // Takes back the late quotes, which would otherwise hold up the next start as well.
  await client.control('DELETE', '/scenarios', {});

  // A failed quote leaves the requests unsent: they can be cancelled, or continued.
  await order('httpStatus', { match: { path: '/client/generation-v2/quote' }, value: 503, times: 0 });
  await button('开始生成 5 个任务').click();
  await button('继续生成').waitFor();
  // Two starts fail in the same way: the first is cancelled here, and the second is kept so that
  // it can be continued below.
  await button('取消未提交请求').click();
  await text('已取消未提交请求').waitFor();
  await button('开始生成 5 个任务').click();
  await button('继续生成').waitFor();
  await client.control('DELETE', '/scenarios', {});
  // Neither the stopped start nor the two with failed quotes may have submitted a row.
  expect(await sent()).toEqual([]);

  await order('taskFailed', { match: { path: '/client/generation-v2/submit' } });
  await button('继续生成').click();
  await text('本批已处理完成；失败行可单独重试').waitFor();
  await text('完成 4 / 5 · 失败 1').waitFor();
  expect(folders()).toHaveLength(4);
  await screenshots('buyer-show-batch');
  await expectAccessible();

  // The first retry is made to fail too. The double press counts as one retry, and the single
  // press after it is the one that succeeds.
  await order('taskFailed', { match: { path: '/client/generation-v2/submit' } });
  await button('重试生成失败').dblclick();
  // It stays where it is, so the next press counts at once.
  await button('重试生成失败').click();
  await text('完成 5 / 5').waitFor();
  // Said of the failed set.
  await text('已重新生成').waitFor();
  // Five rows of four pictures, in folders that start with the number of the row.
  expect(savedFiles(/buyer_show_batch_\d{14}_\w{8}\/0\d_[^/]+\/.*\.jpg$/)).toHaveLength(20);
  // Five rows and two retries make seven submissions. The two that failed cost nothing.
  expect((await sent()).map(({ paid }) => paid).sort()).toEqual([0, 0, 1, 1, 1, 1, 1]);
  // The batch orders pictures only: no request for a comment mentions its product type.
  expect(
    (await requests('/client/content')).filter(({ body }) => JSON.stringify(body).includes('家居')),
  ).toEqual([]);
});
