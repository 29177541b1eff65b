/*
 * Walks through the client's navigation on sample data and checks that each way to a page ends on
 * the page it names. `expectPage` is the common check: the position line, the heading, the
 * placeholder text and the height of the window. Around it, the tests try the navigation entries,
 * the home page, the guide, the overview of functions, the task queue and the history. The last
 * ones cover the wallet, the poses and lists that could not be read. All share one client and its
 * login, so a test starts on the page where the one before ended and first goes to its own.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { addSampleLibrary } from '../../scripts/walk/sampleLibrary';
import { drive } from './drive';
import { everyPage } from './everyPage';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { storedTasks } from './storedTasks';

/** The pages that this client doesn't have, by their entries. */
const VIDEO_PAGES =
  /^(视频(生成|高清|处理|换人|去水印|链接下载)|跨境视频|动作迁移|字幕擦除|暗水印去除|Vessa编导台)$/;

let client: TestClient;
const { button, inPage, openPage, order } = drive(() => client);

// The account that `npm start` gives.
beforeAll(async () => {
  client = await launchClient({ serviceOptions: ['--samples'] });
  await addSampleLibrary(client.userData);
  await signIn(client);
});
afterAll(() => client?.close());

/**
 * Takes visible matches only, since the same words may also stand in hidden elements. A missing
 * text fails by timeout.
 */
const see = (text: string | RegExp) => inPage().getByText(text).filter({ visible: true }).first().waitFor();
const pageButton = (name: string) => inPage().getByRole('button', { name, exact: true }).first();

/**
 * Passes when the last part of the position line equals the entry and the page's content agrees
 * with it. An entry in `VIDEO_PAGES` must show exactly one placeholder, the one for a function
 * that this client doesn't have; any other entry must show none.
 */
async function expectPage(entry: string): Promise<void> {
  await expect
    .poll(() => client.page.locator('nav[aria-label=当前位置] span').last().textContent())
    .toBe(entry);
  // `allTextContents` doesn't wait. Read before the page is there, it would give an empty list,
  // and that would pass for most entries.
  await inPage('h1').first().waitFor({ state: 'attached' });
  const placeholder = await inPage()
    .getByText(/^(本客户端不包含此功能|该功能待开放)$/)
    .allTextContents();
  expect(placeholder, entry).toEqual(VIDEO_PAGES.test(entry) ? ['本客户端不包含此功能'] : []);
  // Only parts of the window scroll.
  const below = await client.page.evaluate(() => document.documentElement.scrollHeight - innerHeight);
  expect(below, entry).toBe(0);
}

test('every entry of the navigation leads to its page, and the samples are on it', async () => {
  // Each text comes from the sample data, so seeing it shows that the page has read its list.
  // Entries without a sample are still checked by `expectPage`.
  const samples = new Map([
    ['创作画布', '护肤精华 · 主图方案'],
    ['Vessa Agent', '生成结果 4'],
    ['数字人口播', /^1 条$/],
    ['爆款采集', '墨绿釉陶瓷马克杯'],
    ['资产库', '蘑菇台灯'],
    ['模板库', '新品海报'],
    ['统一任务队列', '随行杯，夏日海岸'],
    ['历史记录', '护肤精华，清晨窗光'],
    ['跨境历史', '北美风格卧室'],
    ['子账号管理', '美工阿哲'],
    ['账号点数', '运营小林'],
    ['工单', '白底图的杯柄边缘不完整'],
  ] as [string, string | RegExp][]);
  for await (const { label } of everyPage(client)) {
    await expectPage(label);
    const sample = samples.get(label);
    if (sample) await see(sample);
    samples.delete(label);
  }
  // Found entries were deleted, so what is left names the pages that the walk never reached. Were
  // 工单 gone from the navigation, this would show ['工单'].
  expect([...samples.keys()]).toEqual([]);
});

test('the home page, the guide and the overview lead to the pages that they name', async () => {
  await button('国内电商').click();
  // The labels are read once, before the first click leaves the home page; each round then finds
  // its button anew by name.
  for (const label of await inPage('[aria-label=常用功能] button').allTextContents()) {
    await pageButton(label).click();
    await expectPage(label);
    await button('国内电商').click();
  }

  // The guide's names differ from the entries: 打开账号中心 has to end on 子账号管理.
  const guideEntries = { 账号中心: '子账号管理', 消耗日志: '账号点数', 工单中心: '工单', 充值中心: '充值' };
  for (const [name, entry] of Object.entries(guideEntries)) {
    await openPage('帮助与账号');
    await button(`打开${name}`).click();
    await expectPage(entry);
  }

  await openPage('全部功能');
  const features = await inPage('section button').allTextContents();
  // Without this, an empty list would let the loop below pass with nothing checked.
  expect(features).toEqual(expect.arrayContaining(['商品套图', '爆款采集', '历史记录']));
  for (const label of features) {
    // Without the pointer's waits: there are some forty of them.
    await inPage('section button').getByText(label, { exact: true }).dispatchEvent('click');
    await expectPage(label);
    await client.page.getByTitle('全部功能').dispatchEvent('click');
  }
});

test('a library picture goes into a form, and the queue leads back to the page of its task', async () => {
  await openPage('图片生成');
  await button('选择图片来源').click();
  await button('从本地资产库选择').click();
  await button('选择 蘑菇台灯').click();
  await button('确认选择').click();
  await see('@商品图1');
  await client.page.getByRole('textbox', { name: '生成提示词' }).fill('床头的台灯');
  await button('立即生成图片').click();
  await inPage('article img').waitFor();

  await openPage('统一任务队列');
  // Disabled retry buttons are passed over, as a click on one would wait until the timeout.
  await inPage().getByRole('button', { name: '重试', disabled: false }).first().click();
  await expectPage('图片生成');
});

test('a task of 跨境电商 leads back to its page and its result there', async () => {
  await button('跨境电商').click();
  await openPage('图片生成');
  await client.page.getByRole('textbox', { name: '生成提示词' }).fill('A brass lamp');
  await button('立即生成图片').click();
  await inPage('article img').waitFor();

  await button('国内电商').click();
  const newest = inPage('[aria-label=最近任务] li').first();
  // The title is kept before the click, to look for the same task in the history afterwards.
  const name = (await newest.locator('[title]').getAttribute('title')) ?? '';
  await newest.getByRole('button').click();
  await expectPage('跨境历史');
  await see(name);
  await button('国内电商').click();
  await openPage('统一任务队列');
  // Until the page has loaded again, it shows the tasks of its last visit.
  const ordered = (await storedTasks(client)).find(({ businessMode }) => businessMode === 'crossBorder');
  // The row is found by the id of the stored task, not by its place, which may still be that of an
  // older list. If no such task is stored, 'no task' matches no row and the click times out.
  const row = inPage('tbody tr').filter({ has: client.page.getByTitle(ordered?.taskId ?? 'no task') });
  await row.getByRole('button', { name: /^重试/ }).click();
  await expectPage('图片生成');
  // 图片生成 exists in both workspaces, so the page's name alone would not show that the retry went
  // back to the right one.
  expect(await client.page.locator('nav[aria-label=业务工作区] [aria-current]').textContent()).toBe(
    '跨境电商',
  );
});

test('the account opens the chosen wallet, and the guide returns to where it was opened', async () => {
  await openPage('子账号管理');
  await button('充值视频点数').click();
  await see('视频入门包');
  await client.page.getByRole('tab', { name: '充值图片点数' }).click();
  await button('查看扣点规则').click();
  await see(/^扣点规则：/);
  const chapters = client.page.getByRole('navigation', { name: '使用指南' }).getByRole('button');
  const picture = inPage('article img');
  for (const chapter of await chapters.all()) {
    await chapter.click();
    // `naturalWidth` stays 0 for a picture that is missing or broken, so each chapter must show
    // one that really loads.
    await expect
      .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth))
      .toBeGreaterThan(0);
  }
  await button('返回原页面').click();
  await expectPage('充值');
});

test('pose generation lists the own poses, and leads on to the pose studio', async () => {
  await openPage('姿势参考生图');
  await button('绑定姿势库').click();
  await client.page.getByRole('dialog').getByRole('radio').last().click();
  await expect.poll(() => client.page.getByLabel('姿势库预览').getByRole('button').count()).toBe(2);
  await button('前往模特换姿').click();
  await expectPage('模特换姿');
});

test.each([
  ['创作画布', '/client/canvas', '未能读取画布列表', '护肤精华 · 主图方案'],
  ['工单', '/client/tickets', '未能读取工单列表', '想核对上周的扣点明细'],
])('%s does not call a list empty that it could not read', async (entry, path, failure, sample) => {
  // After a reload and a new login, no list from an earlier visit can stand in for the one that
  // fails.
  await client.page.reload();
  await signInAgain(client);
  // With `times: 0` the failure lasts until the scenarios are deleted below, so a repeated request
  // can't hide it.
  await order('httpStatus', { value: 503, times: 0, match: { path } });
  await openPage(entry);
  await see(failure);
  await client.control('DELETE', '/scenarios', {});
  await pageButton('刷新').click();
  await see(sample);
});
