/*
 * Runs batches of detail pages and videos and checks that each planned row ends in its own folder
 * and is paid once, even if a reply is lost or the client is killed. Each test gets a client of
 * its own, so counts of files and submissions start from nothing. `order` tells the service how to
 * misbehave before a button is pressed; afterwards `submissions` shows what the service received
 * and `folders` what reached the disk.
 */
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

let client: TestClient;
const steps = drive(() => client);
const { button, inPage, openPage, order, savedFiles, screenshots } = steps;
/**
 * For waits that last as long as a generation does.
 */
const patiently = { timeout: 90_000 };
const picture = join(projectRoot, 'service/pictures/w-tumbler.webp');

/**
 * The same picture serves for all products, as only the file name matters: 杯.webp becomes the
 * product 杯, and later the folder of that name. `input` picks the file field, 0 being the one for
 * products.
 */
const choose = (names: string[], input = 0) =>
  steps.chooseFiles(
    steps.copies(
      picture,
      names.map((name) => `${name}.webp`),
    ),
    input,
  );

async function acknowledge(text: string): Promise<void> {
  await client.page.getByRole('dialog').getByText(text).waitFor(patiently);
  await button('知道了').click();
}

/** The number of files in each folder below the batch folder. */
function folders(): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const file of savedFiles()) {
    // What is left is the path below the batch folder, such as 极简留白/杯. A file directly in the
    // batch folder is counted under the empty name.
    const folder = dirname(file).replace(/^.*batch\/?/, '');
    counts[folder] = (counts[folder] ?? 0) + 1;
  }
  return counts;
}

beforeEach(async () => {
  client = await launchClient({ serviceOptions: process.env.ORVX_SHOTS ? [] : ['--plain'] });
  await signIn(client);
});
afterEach(() => client.close());

test('photos times templates reach their folders across a lost reply and a kill while saving; Vessa 3.5 ignores templates', async () => {
  await steps.openDevelopmentPage('detail');
  await inPage().getByLabel('生成方式').selectOption({ label: '自由填写提示词' });
  await inPage('textarea').first().fill('首屏展示商品全貌');
  // This name is typed on the single page and must not travel with the saved template. The count
  // for 保温杯 further down is therefore 0.
  await inPage()
    .getByLabel(/商品名称/)
    .first()
    .fill('保温杯');
  await button('保存模板').click();
  await client.page.getByPlaceholder('模板名称').fill('极简留白');
  await client.page.keyboard.press('Enter');
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });

  await openPage('详情页批量');
  // Without photos the button gives a message and starts nothing.
  await button('开始批量生成').click();
  await inPage().getByText('请先上传商品', { exact: true }).waitFor();
  // The name is read from the first child of the label's text, so that anything that follows it
  // there is left out.
  const templates = inPage('label:has(:checked[type=checkbox]) > span');
  await expect.poll(() => templates.count(), patiently).toBe(2);
  const names = await templates.evaluateAll((spans) => spans.map((span) => span.firstChild?.textContent));

  await choose(['杯', '壶', '盘']);
  await choose(['海岸'], 1);
  await order('replyLost');
  // Three products times two templates are six rows. Five pass and the sixth is refused, which
  // gives the 5 finished and 1 failed of the notice.
  await order('pointsRefused', { skip: 5 });
  // The second press must not start the batch again; the five payments below would otherwise be
  // more.
  await button('开始批量生成').dblclick();
  await inPage('td').getByText('生成失败').waitFor(patiently);
  await button('开始批量生成').waitFor(patiently);
  await screenshots('detail-running');
  // Looking every 5 ms catches the moment when the first of the 45 files is there, so that the
  // kill interrupts the saving.
  await expect.poll(() => savedFiles().length, { ...patiently, interval: 5 }).toBeGreaterThan(0);
  await client.kill();
  await client.start();
  await signInAgain(client);
  await openPage('详情页批量');
  await acknowledge('批量任务完成 5 条，失败 1 条');
  const planned = names.flatMap((name) => ['杯', '壶', '盘'].map((product) => `${name}/${product}`));
  // Which row is refused isn't fixed, so the folders found need only be among the six planned
  // ones.
  expect(planned).toEqual(expect.arrayContaining(Object.keys(folders())));
  expect(Object.values(folders())).toEqual([9, 9, 9, 9, 9]);
  expect((await submissions(client)).filter(({ paid }) => paid > 0)).toEqual(Array(5).fill(PAID_ONCE));
  // The colon and the full stop around the product keep 杯 from matching 保温杯.
  const namedAs = async (product: string) =>
    (await submissions(client, `商品名称 / 类型：${product}。`)).length;
  expect([await namedAs('保温杯'), await namedAs('杯'), await namedAs('盘')]).toEqual([0, 1, 1]);
  await screenshots('detail-restored');

  await inPage().getByText('Vessa 3.5（支持 4K）').click();
  await choose(['碗', '勺']);
  await button(/^精确匹配/).click();
  await choose(['海岸'], 1);
  await button('开始生成').click();
  await acknowledge('批量任务已全部完成，共 2 条');
  // The folders of the first batch are still there, so only the new ones are named.
  expect(folders()).toMatchObject({ '详情页图片/碗': 9, '详情页图片/勺': 9 });
  expect(await submissions(client, 'batch-detail-gpt25')).toEqual([PAID_ONCE, PAID_ONCE]);
  await screenshots('detail-exact');
  expect([await steps.axeViolations(), await steps.unreachableControls()]).toEqual([[], []]);
});

test('two batches side by side keep their rows and notices apart', async () => {
  await openPage('详情页批量');
  await choose(['杯']);
  // Else the first notice covers the page before the photos are removed.
  await order('finishAfter', { value: 8, times: 3 });
  await button('开始批量生成').click();
  // The first batch is known to the service before the second is started, and its late finish
  // keeps both running together.
  await expect.poll(async () => (await submissions(client)).length).toBe(1);
  await button('开始批量生成').waitFor(patiently);
  await choose(['壶', '盘']);
  await button('开始批量生成').click();
  await expect.poll(async () => (await submissions(client)).length).toBe(3);
  // Removes the row of the first batch while that batch is running.
  await inPage().getByRole('button', { name: '删除' }).first().click();
  const products = async () =>
    (await inPage('td:first-child').allTextContents()).map((name) => name.split(' / ')[1]);
  expect(await products()).toEqual(['壶', '盘']);
  // Either batch may finish first, so the notices are read one after the other and compared
  // sorted.
  const nextNotice = async () => {
    const text = await client.page.getByRole('dialog').textContent(patiently);
    await button('知道了').click();
    return /共 \d 条/.exec(text ?? '')?.[0];
  };
  expect([await nextNotice(), await nextNotice()].sort()).toEqual(['共 1 条', '共 2 条']);
  // The notice of a finished batch must not bring back the removed row or clear the others.
  expect(await products()).toEqual(['壶', '盘']);
  // 盘 was already ordered and 碗 is new, hence one line to generate and one that isn't repeated.
  // Nothing is started, so there are still three submissions.
  await choose(['盘', '碗']);
  await inPage().getByText('本次只生成 1 条线路，其余 1 条不重复生成').waitFor();
  expect(await submissions(client)).toEqual(Array(3).fill(PAID_ONCE));
  await screenshots('detail-two-runs');
});

test('two scripts give two videos, one of them after a lost reply', async () => {
  await openPage('国内视频批量');
  await choose(['杯']);
  await inPage().getByLabel('视频任务 01', { exact: true }).first().fill('镜头环绕商品');
  // Leaving out 02 shows that the folders keep the number of the task instead of counting the
  // filled ones.
  await inPage().getByLabel('视频任务 03', { exact: true }).first().fill('拉近看杯盖');
  await inPage().getByLabel('视频时长').selectOption('4');
  await inPage().getByLabel('分辨率').selectOption('1080P');
  await order('replyLost');
  await button('开始批量生成').click();
  await client.page.getByRole('button', { name: /打开目录$/ }).click(patiently);
  await expect.poll(() => client.user.opened().at(-1)).toMatch(/domestic.batch$/);
  await acknowledge('批量任务已全部完成，共 2 条');
  expect(folders()).toEqual({ '视频脚本/视频任务 01': 1, '视频脚本/视频任务 03': 1 });
  expect(await submissions(client)).toEqual([PAID_ONCE, PAID_ONCE]);
  const paths = savedFiles().map((name) => join(client.home, 'Pictures', name));
  const seconds = await client.page.evaluate(async (files) => {
    const play = async (src: string) => {
      // `play` resolves once playback has begun, when the duration is known. Muted videos may
      // start without a press by the user.
      const video = Object.assign(document.createElement('video'), { src, muted: true });
      await video.play();
      return Math.round(video.duration);
    };
    return Promise.all((await orvanta.fileUrls(files)).map(play));
  }, paths);
  expect(seconds).toEqual([4, 4]);
  await screenshots('video');
  expect(await steps.axeViolations()).toEqual([]);
});
