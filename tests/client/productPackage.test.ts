/*
 * Orders whole product packages with both engines, and checks that lost replies, failed quotes and
 * kills neither lose a picture nor pay for one twice. fillForm sets up two products and returns
 * functions that read the saved folders, reports and summaries and the service's submissions
 * afresh at each call, which lets the tests poll them. One client and its saved files are shared:
 * the second test also counts the packages of the first, so it can't run alone. The last test
 * orders ten products with a single step and restarts the client in the middle.
 */
import './ownDisplay';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const photos = ['mug', 'lamp'].map((name) => join(projectRoot, `pages/public/showcase/v6/${name}.jpg`));
/**
 * The keys are the names of the step folders, as pictureCounts finds them. The numbers add up to
 * 15, the total_files of a finished package.
 */
const WHOLE_PACKAGE = { 主图: 4, 白底图: 1, 详情页: 9, SKU图片: 1 };
const SUCCESS_LINES =
  '[成功] 主图生成：4 张\n[成功] 白底图生成：1 张\n[成功] 详情页生成：9 张\n[成功] SKU 图片：1 张';

let client: TestClient;
const driver = drive(() => client);
const { button, chooseFiles, inPage, openPage, order, savedFiles, screenshots } = driver;
const text = (words: string | RegExp) => inPage().getByText(words).first();
/**
 * signIn chose this folder for results, so the paths from savedFiles are looked up under it.
 */
const read = (name: string) => readFileSync(join(client.home, 'Pictures', name), 'utf8');
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
afterAll(() => client?.close());

/**
 * Ends on the start page. A test that goes on with the product page has to open it again; one that
 * only looks at files doesn't.
 */
async function restart(): Promise<void> {
  await client.kill();
  await client.start();
  await signInAgain(client);
}

async function clearProducts(): Promise<void> {
  // With an empty list there is nothing to clear. isVisible answers at once without waiting, so
  // the page must already be open.
  if (!(await button('清空列表').isVisible())) return;
  await button('清空列表').click();
  await client.page.getByRole('button', { name: '确认清空' }).click();
}

/** Two products with this name and all four steps. Gives their folders' contents and the requests since. */
async function fillForm(name: string, engine: string) {
  const before = (await submissions(client)).length;
  await openPage('一键商品素材包');
  await button('配置SKU 图片').click();
  await inPage().getByLabel('启用 SKU').check();
  await clearProducts();
  await chooseFiles(photos);
  // Both products get the same name on purpose of the counts below: packages sharing one folder
  // would appear as a single entry with 8 main pictures instead of two entries with 4.
  for (const place of [0, 1]) await inPage().getByLabel('商品名', { exact: true }).nth(place).fill(name);
  await inPage().getByLabel('图片模型', { exact: true }).selectOption(engine);
  await screenshots(`package-step-${engine}`);
  await button('下一步').click();
  // Keeps the packages of other tests out. The long name has 72 characters, and comparing only its
  // first 20 still finds folders whose names are cut shorter; a short name is compared whole.
  const own = (pattern: RegExp) => savedFiles(pattern).filter((path) => path.includes(name.slice(0, 20)));
  const pictureCounts = () => {
    const packages: Record<string, Record<string, number>> = {};
    // A picture lies at package/step/file. Thus a/主图/1.jpg and a/主图/2.jpg give 主图: 2 under the key
    // a, and only the counts are returned, since the folder names don't matter.
    for (const path of own(/\.(jpg|png|webp)$/)) {
      const step = dirname(path).split('/').at(-1) ?? '';
      const counts = packages[dirname(dirname(path))] ?? {};
      packages[dirname(dirname(path))] = { ...counts, [step]: (counts[step] ?? 0) + 1 };
    }
    return Object.values(packages);
  };
  return {
    pictureCounts,
    reports: () => own(/report\.txt$/).map(read),
    summaries: () => own(/package\.json$/).map((path) => JSON.parse(read(path)).summary),
    sent: async () => (await submissions(client)).slice(before),
  };
}

test('the legacy engine makes two packages; a step whose reply is lost stays open, is paid once and saved', async () => {
  const { pictureCounts, reports, summaries, sent } = await fillForm('马克杯', 'legacy');
  await button('配置主图').click();
  await inPage()
    .getByLabel(/类型补充/)
    .fill('陶瓷');
  await button('配置详情页').click();
  await inPage().getByLabel('生成方式').selectOption('manual');
  await inPage().getByLabel('详情页方案3提示词').fill('尺寸对比');
  await button('下一步').click();
  await chooseFiles(photos.slice(0, 1), 1);
  await inPage().getByLabel('参考方式').selectOption('lighting');
  await button('下一步').click();
  // Without a match on times or product, the two packages differ only in which one meets the lost
  // reply; the tests below therefore sort or count instead of naming a package.
  await order('replyLost', { match: { path: '/client/generation/white-bg/submit' } });
  await button('开始生成').dblclick();
  await text(/^素材包有 1 个任务正在恢复连接/).waitFor();
  await inPage().getByText('待恢复', { exact: true }).waitFor();
  const reportsWith = (words: string) => reports().filter((report) => report.includes(words)).length;
  // One package has all four steps, the other still lacks its white background picture. That is
  // also why the file counts below are 15 and 14.
  await expect.poll(() => [reportsWith(SUCCESS_LINES), reportsWith('[未完成] 白底图生成')]).toEqual([1, 1]);
  const fileCounts = () => summaries().map(({ total_files }) => total_files);
  // The report of the open package is written after each step.
  await expect.poll(() => fileCounts().sort()).toEqual([14, 15]);
  await screenshots('package-legacy');
  expect(await driver.axeViolations()).toEqual([]);
  expect(await driver.unreachableControls()).toEqual([]);

  // A restart spares the test the wait after which recovery takes over.
  await restart();
  await expect.poll(pictureCounts, { timeout: 90_000 }).toEqual([WHOLE_PACKAGE, WHOLE_PACKAGE]);
  // Two products with four steps make 8 submissions. Neither the double click nor the recovery may
  // add a ninth.
  expect(await sent()).toEqual(Array(8).fill(PAID_ONCE));
  // Each setting made in the form has to reach the service for both products, hence 2. The first
  // one joins the product name and the addition to its type.
  for (const choice of ['马克杯；陶瓷', '尺寸对比', 'lighting'])
    expect(await submissions(client, choice)).toHaveLength(2);
});

test('Vessa 3.5 sends nothing when one quote fails, and can continue; killed after sending, it finishes both packages', async () => {
  const { pictureCounts, reports, summaries, sent } = await fillForm(
    '很长的商品名'.repeat(12),
    'image_gpt_2_5',
  );
  // Waits for the displayed price first; otherwise its quote could use up the failure that is
  // meant for the start.
  const startWithFailedQuote = async () => {
    // The price beside the button is a quote too.
    await inPage()
      .getByText(/^[\d.]+ 点$/)
      .waitFor();
    await order('httpStatus', { match: { path: '/client/generation-v2/quote' }, value: 503 });
    await button('开始生成').click();
    await text('整包费用核算未全部通过，尚未提交生成').waitFor();
  };
  await startWithFailedQuote();
  // Four requests wait after the failed start. Each round waits for the count to drop, so that the
  // next click doesn't hit a button that is about to vanish.
  for (const left of [3, 2, 1, 0]) {
    await button('取消未提交请求').first().click();
    await expect.poll(() => button('取消未提交请求').count()).toBe(left);
  }
  await startWithFailedQuote();
  expect(await sent()).toEqual([]);

  await button('继续生成').click();
  // All 8 must be sent before the kill, so what remains for the restarted client is to fetch and
  // save.
  await expect.poll(sent).toEqual(Array(8).fill(PAID_ONCE));
  await restart();
  await openPage('一键商品素材包');
  await expect.poll(pictureCounts, { timeout: 90_000 }).toEqual([WHOLE_PACKAGE, WHOLE_PACKAGE]);
  await inPage().getByRole('tab', { name: '执行' }).click();
  // Those of the other engine's packages too.
  await expect.poll(() => inPage('td').getByText('已完成', { exact: true }).count()).toBe(16);
  await button('按实际结果保存报告').click();
  await text('已按 4 个商品的实际任务和保存结果更新报告').waitFor();
  // Only this test's two packages, as the name filters them, although the page speaks of 4
  // products.
  expect(reports()).toEqual(Array(2).fill(expect.stringContaining(SUCCESS_LINES)));
  expect(summaries()).toMatchObject(Array(2).fill({ status: 'success', total_files: 15 }));
  // Saving the report again must not order anything.
  expect(await sent()).toEqual(Array(8).fill(PAID_ONCE));
  await screenshots('package-v2');
  expect(await driver.axeViolations()).toEqual([]);
});

test.each(['legacy', 'image_gpt_2_5'])(
  'with %s, ten products are paid for once each: one is renamed while they are sent, and the client is killed',
  async (engine) => {
    const names = Array.from({ length: 10 }, (_, index) => `${engine}-${index}.jpg`);
    const choose = () => driver.chooseFiles(driver.copies(photos[0] ?? '', names));
    const before = (await submissions(client)).length;
    const sent = async () => (await submissions(client)).slice(before);
    await openPage('一键商品素材包');
    await clearProducts();
    await choose();
    // Switches off three of the four steps, so ten products make ten submissions.
    for (const step of ['主图', '详情页', 'SKU 图片'])
      await inPage()
        .getByLabel(new RegExp(`^${step} · `))
        .uncheck();
    await inPage().getByLabel('图片模型', { exact: true }).selectOption(engine);
    await button('开始生成').click();
    // Polls every 20 ms to notice the first submission early, so that the renaming falls while
    // others are still being sent.
    await expect.poll(async () => (await sent()).length, { interval: 20 }).toBeGreaterThan(0);
    await inPage().getByLabel('商品名', { exact: true }).last().fill('改名的商品');
    await expect.poll(sent).toHaveLength(10);
    await restart();
    await openPage('一键商品素材包');
    // The photos bring back the settings with which they were ordered.
    await choose();
    // How far the recovery has come by now varies, so either notice will do; the next line waits
    // for the final one.
    await text('这批商品正在处理，结果会自动更新').or(text('图片已生成过，再次生成会重新扣点')).waitFor();
    await text('图片已生成过，再次生成会重新扣点').waitFor({ timeout: 90_000 });
    expect(await sent()).toEqual(Array(10).fill(PAID_ONCE));
    await screenshots(`package-ten-${engine}`);
  },
  240_000,
);
