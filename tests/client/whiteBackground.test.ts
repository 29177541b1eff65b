/*
 * Makes white-background pictures from five photos in a running client and checks that each photo
 * is paid for once, whatever is refused, rejected or cut off. Saved files show what was made, and
 * the service's record of submissions shows what was paid. Client, folder and record are shared by
 * the tests, so files() and the counts taken at the start of the later tests separate new entries
 * from old ones.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions, submissionsUnderWay } from './submissions';

const five = ['mug', 'lamp', 'leaf', 'hero', 'product-a'].map((name) =>
  join(projectRoot, `pages/public/showcase/v6/${name}.jpg`),
);

let client: TestClient;
const { button, chooseFiles, copies, openPage, order, savedFiles } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
  await openPage('白底图');
});
afterAll(() => client?.close());

/** Files of earlier tests, which shared the folder. */
let before: string[];
beforeEach(() => {
  // Emptied first, because files() leaves out what is in before. Otherwise names known from two
  // tests ago would drop out of the new list and be counted as fresh.
  before = [];
  before = files();
});
const files = () => savedFiles(/\.jpg$/).filter((name) => !before.includes(name));

test('of five photos one is refused: four files, at most three requests at a time, and another press pays for one', async () => {
  await order('replyLate', { value: 2, times: 0 });
  await order('pointsRefused', { skip: 1 });
  await chooseFiles(five);
  await client.page.getByText('5 点', { exact: true }).waitFor();
  await button('开始生成').click();
  let most = 0;
  // Samples the number under way until four files are saved and keeps the highest; the late
  // replies make the overlap long enough to be seen.
  while (files().length < 4) most = Math.max(most, await submissionsUnderWay(client));
  // A busy computer may not get to the third before the first is answered.
  expect([2, 3]).toContain(most);
  await client.page.getByText('本次只生成 1 张，其余 4 张不重复生成').waitFor();
  expect(files()).toHaveLength(4);

  await client.control('DELETE', '/scenarios', {});
  await button('开始生成').click();
  await expect.poll(files).toHaveLength(5);
  const paid = (await submissions(client)).filter(({ accepted }) => accepted > 0);
  expect(paid).toEqual(five.map(() => PAID_ONCE));
  // Five photos at one point each: 500 - 5 = 495, so the refused attempt cost nothing.
  await button('图片 495 点').waitFor();
});

test('with Vessa 3.5, a photo that can not be uploaded keeps no other from being made, and those are not made again', async () => {
  const sent = (await submissions(client)).length;
  // The page takes it by its type, and the service goes by the ending.
  await client.page.getByLabel('图片模型').selectOption('image_gpt_2_5');
  await chooseFiles([...five.slice(0, 4), ...copies(five[4] ?? '', ['扫描.jpe'])]);
  await button('开始生成').click();
  await client.page
    .getByText(/文件格式不支持.*未扣点/)
    .first()
    .waitFor();
  await expect.poll(files).toHaveLength(4);

  // The fifth photo under its own name is new to the page, while the other four were just made
  // with this model. One is left to pay for, at 1.5 points.
  await chooseFiles(five);
  await client.page.getByText('本次只生成 1 张，其余 4 张不重复生成').waitFor();
  await client.page.getByText('1.5 点', { exact: true }).waitFor();
  await button('开始生成').click();
  await expect.poll(files).toHaveLength(5);
  // Four come from the first press and one from the second; the photo that failed to upload left
  // no submission.
  expect((await submissions(client)).slice(sent)).toEqual(five.map(() => PAID_ONCE));
});

test.each(['image_gpt', 'image_gpt_2_5'])(
  'cut off in the midst of %s, after a lost reply, the same photos get the same settings, and each is paid for once',
  async (model) => {
    const sent = (await submissions(client)).length;
    const ours = async () => (await submissions(client)).slice(sent);
    await order('replyLate', { value: 2, times: 0 });
    await order('replyLost');
    await client.page.getByLabel('图片模型').selectOption(model);
    await client.page.getByLabel('商品类型与补充要求').fill('保温杯');
    await chooseFiles(five);
    // Sooner, it would count as one of the clicks of the test before.
    await client.page.waitForTimeout(3_100);
    await button('开始生成').click();
    await expect.poll(async () => (await ours()).length).toBeGreaterThan(2);
    // One that is just leaving would never arrive, and be waited for.
    await client.page.waitForTimeout(500);
    await client.kill();
    expect(files()).toEqual([]);
    await client.start();
    await signInAgain(client);
    await openPage('白底图');

    await chooseFiles(five);
    await client.page.getByText('已恢复上次的设置').waitFor();
    // The numbers depend on how many submissions arrived before the kill: with three there, two
    // are left to make; with four, one.
    await client.page.getByText(/本次只生成 [12] 张，其余 [34] 张不重复生成/).waitFor();
    expect(await client.page.getByLabel('商品类型与补充要求').inputValue()).toBe('保温杯');
    await button(/^(开始|继续)生成$/).click();
    await expect.poll(files).toHaveLength(5);
    expect(await ours()).toEqual(five.map(() => PAID_ONCE));
    // A double click, since the second click must not bring the restored text back.
    await button('改回').dblclick();
    expect(await client.page.getByLabel('商品类型与补充要求').inputValue()).toBe('');
    await client.control('DELETE', '/scenarios', {});
  },
);
