/*
 * Drives the pages that generate text in a running client and checks what they show against what
 * the practice service accepted and charged. One client is started and signed in for the whole
 * run, and ordered scenarios make a reply fail or come late. The tests depend on their order: the
 * first ends with an edited text on the Douyin page, which the second goes on typing into and
 * finds again after a restart.
 */
import './ownDisplay';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

let client: TestClient;
const driver = drive(() => client);
const { button, inPage, openPage, order, screenshots } = driver;
const field = (label: string) => inPage().getByLabel(label, { exact: true });
const text = (words: string) => inPage().getByText(words, { exact: true }).first();
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
afterAll(() => client?.close());

async function fillFacts(product: string): Promise<void> {
  await field('商品名称').fill(product);
  await field('核心卖点').fill('釉面温润\n把手好握');
}

test.each([
  ['xiaohongshu', '小红书笔记生成', '生成小红书文案'],
  ['douyin', '抖音图文生成', '生成抖音文案'],
])(
  '%s: a failure shows as one and costs nothing; the edited text is copied',
  async (kind, page, generate) => {
    await openPage(page);
    await fillFacts('陶瓷马克杯');
    // This order is used up by the first click, so the later clicks succeed without it being
    // withdrawn.
    await order('taskFailed');
    await button(generate).click();
    await text('文案生成失败；未扣点').waitFor();

    // Impatient clicks go on while the text arrives.
    for (let click = 0; click < 5; click += 1) {
      // With `force` the click skips Playwright's wait for an enabled, uncovered button. The
      // clicks come 800 ms apart, inside the 3 seconds that the page asks for, so all five must
      // add up to the one paid submission expected below.
      await button(generate).click({ force: true });
      await client.page.waitForTimeout(800);
    }
    await text('文案刚刚写好；要再次生成，请停 3 秒再点').waitFor();
    await field('正文文案').fill(`改过的${page}`);
    await inPage()
      .getByText(/^发布前请确认/)
      .waitFor();
    await text('任务进度与费用').click();
    await text('实际扣点：0.2 点').waitFor();
    // The second page copies through the fallback.
    if (kind === 'douyin')
      await client.page.evaluate('void (navigator.clipboard.writeText = () => Promise.reject())');
    await button('复制正文').click();
    await text('正文已复制').waitFor();
    // Pasting into another field reads the real clipboard; the notice alone wouldn't prove that
    // the edited text got there.
    await field('目标人群').press('ControlOrMeta+v');
    await expect.poll(() => field('目标人群').inputValue()).toBe(`改过的${page}`);

    await order('taskFailed');
    // Just over the 3 seconds that the page demands between runs. A sooner click would be answered
    // with the notice and submit nothing.
    await client.page.waitForTimeout(3_100);
    await button(generate).click();
    await inPage().getByText('文案生成失败').first().waitFor();
    expect(await field('正文文案').inputValue()).toBe(`改过的${page}`);
    const failed = { ...PAID_ONCE, paid: 0 };
    // In order: the ordered failure, the one run out of five clicks, and the second failure, which
    // also left the edited text in place.
    expect(await submissions(client, `${kind}_content_`)).toEqual([failed, PAID_ONCE, failed]);
    await screenshots(`copy-${kind}`);
    expect(await driver.axeViolations()).toEqual([]);
    expect(await driver.unreachableControls()).toEqual([]);
  },
);

test('each word stays in the text that it was typed into, also when others arrive and after a restart', async () => {
  await openPage('抖音图文生成');
  const texts = () => inPage('nav[aria-label=已生成的文案] button');
  // What the Douyin row of the test above left in the field. From here on `typed` mirrors each key
  // press.
  let typed = '改过的抖音图文生成';
  await field('正文文案').press('ControlOrMeta+End');
  for (const product of ['保温杯', '台灯']) {
    await fillFacts(product);
    await order('replyLate', { value: 2 });
    await client.page.waitForTimeout(3_100);
    await button('生成抖音文案').click();
    await field('正文文案').press('ControlOrMeta+End');
    const isThere = async () => (await texts().filter({ hasText: product }).count()) > 0;
    // Typing goes on until the new product is listed, so the late reply arrives between key
    // presses. If the page then switched to the new text, the words would land there and the
    // comparison with `typed` would fail.
    while (!(await isThere())) {
      await client.page.keyboard.type('继续写');
      typed += '继续写';
    }
    await client.page.keyboard.type('，写完了');
    typed += '，写完了';
  }
  expect(await field('正文文案').inputValue()).toBe(typed);
  expect(await texts().allTextContents()).toEqual(['台灯新', '保温杯新', '陶瓷马克杯']);
  await screenshots('copy-texts');
  expect(await driver.axeViolations()).toEqual([]);
  expect(await driver.unreachableControls()).toEqual([]);

  await client.kill();
  await client.start();
  await signInAgain(client);
  await openPage('抖音图文生成');
  // After the restart the newest text is the one on show, so the edited one has to be opened from
  // the list.
  await expect.poll(() => field('正文文案').inputValue()).toContain('台灯');
  await texts().filter({ hasText: '陶瓷马克杯' }).click();
  expect(await field('正文文案').inputValue()).toBe(typed);
});

test('the content page shows a failed reply as a failure, and a good one as text', async () => {
  await driver.openDevelopmentPage('content_agent');
  await field('内容需求').waitFor();
  await fillFacts('保温杯');
  await order('taskFailed');
  await button('生成内容').click();
  await inPage().getByText('文案生成失败').waitFor();
  // The failure was ordered for one run, so the same button now succeeds.
  await button('生成内容').click();
  await expect.poll(() => field('生成的内容').inputValue()).toMatch(/^标题：\n保温杯/);
  await screenshots('content-agent');
  expect(await driver.axeViolations()).toEqual([]);
});
