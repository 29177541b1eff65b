/*
 * Talks to the agent through its page and checks that a turn is paid for once and its pictures are
 * saved, even when a stream breaks, a reply is lost or the client is killed. The tests share one
 * client, but each begins in a new conversation without scenarios, so texts from an earlier one
 * are not in the log it reads. Saved files and requests do carry over; tests therefore count from
 * a number taken beforehand or look up turns by words of their own.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const PICTURE_REPLY = '好的，我按你的要求来生成图片。图片已经生成，选一张可以继续修改。';
const showcase = (name: string) => join(projectRoot, 'pages/public/showcase/v6', name);

let client: TestClient;
const {
  axeViolations,
  button,
  chooseFiles,
  inPage,
  openPage,
  order,
  requests,
  savedFiles,
  screenshots,
  unreachableControls,
} = drive(() => client);
const log = () => client.page.getByRole('log', { name: '对话消息' });
const box = () => client.page.getByLabel('给 Agent 的消息');
const reply = (text: string) => log().getByText(text, { exact: true }).waitFor();
/** Tool cards come from the events alone, while a poll would also bring the text. */
const picture = (number: number) => log().getByRole('button', { name: `生成结果 ${number}` });
/**
 * The prefix is passed as an argument because the function runs in the page, where variables of
 * this file do not exist.
 */
const storedKeys = (prefix: string) =>
  client.page.evaluate((start) => Object.keys(localStorage).filter((key) => key.startsWith(start)), prefix);

async function openAgent(): Promise<void> {
  await openPage('Vessa Agent');
  await inPage('nav [aria-current]').waitFor();
}

async function say(text: string): Promise<void> {
  await box().fill(text);
  await button('发送消息').click();
}

/**
 * The button for removing the file shows that it is attached; a message sent earlier could go out
 * without it.
 */
async function addFile(name: string): Promise<void> {
  await chooseFiles([showcase(name)]);
  await button(`取消引用 ${name}`).waitFor();
}

beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
  await openAgent();
});
afterAll(() => client?.close());
// `nth` counts from zero, so with three conversations in the list `nth(3)` waits for the fourth,
// the new one. Without this wait a test could write into the previous conversation.
beforeEach(async () => {
  await client.control('DELETE', '/scenarios', {});
  const before = await inPage('nav button').count();
  await button('新建对话').click();
  await inPage('nav button').nth(before).waitFor();
});

test('a reply streams in with pictures, and ends up whole after a cut stream, a skipped event and a silent stream', async () => {
  await screenshots('welcome');
  await addFile('mug.jpg');
  await say('给这只杯子出 4 张 <b>海报</b>');
  await reply(PICTURE_REPLY);
  // The tags have to appear as typed. Rendered as HTML they would vanish from the text, and the
  // exact match would fail.
  await reply('给这只杯子出 4 张 <b>海报</b>');
  await picture(2).click();
  await button('取消引用 生成结果 2').waitFor();
  // Four pictures at 0.8 points take 3.2 from 500.
  await button('图片 496.8 点').waitFor();
  await expect
    .poll(
      () =>
        log()
          .locator('img')
          .last()
          .evaluate((image: HTMLImageElement) => image.naturalWidth),
      { timeout: 30_000 },
    )
    .toBeGreaterThan(0);
  await log().getByText('已自动保存 4 张图片').waitFor();
  expect(savedFiles(/Agent_.*\.\w+$/)).toHaveLength(4);
  await screenshots('pictures');
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);

  for (const [index, scenario] of ['streamCut', 'streamGap', 'streamSilent'].entries()) {
    await order(scenario, { value: 3 });
    await say(`这只杯子再来一版 ${scenario}`);
    // The first turn made pictures 1 to 4, and each of these adds one: 5, 6 and 7.
    await picture(5 + index).waitFor();
    // The first turn's reply has the same words and is number 0, so the reply to this turn is
    // number `index + 1`.
    await log()
      .getByText(PICTURE_REPLY, { exact: true })
      .nth(index + 1)
      .waitFor();
  }
  // An alert element may exist as long as it is empty: `/./` matches as soon as there is one
  // character.
  expect(await inPage('[role=alert]').allTextContents()).toEqual(
    expect.not.arrayContaining([expect.stringMatching(/./)]),
  );
  // Four messages contain these words, the first one and the three of the loop, and each must have
  // been paid for once.
  expect(await submissions(client, '这只杯子')).toEqual(Array(4).fill(PAID_ONCE));
  // Four pictures from the first turn and one from each of the other three.
  await expect.poll(() => savedFiles(/Agent_.*\.\w+$/)).toHaveLength(7);
});

test('a second Enter on a proposed text sends nothing and says so, and one that follows another key sends it', async () => {
  const { keyboard } = client.page;
  const sent = async () => (await requests('/client/agent')).filter(({ kind }) => kind === 'submit').length;
  const before = await sent();
  await log().getByRole('button', { name: '延续上一次的风格，再做一版' }).press('Enter');
  await expect.poll(() => box().inputValue()).toBe('延续上一次的风格，再做一版');
  await keyboard.press('Enter');
  await client.page.locator('[popover]').getByText('为防误扣点未执行').waitFor();
  // Counted after the notice has appeared, so the second Enter has already been dealt with.
  expect(await sent()).toBe(before);
  // End leaves the text as it is. It merely stands between the two presses, so the next Enter
  // counts as meant.
  await keyboard.press('End');
  await keyboard.press('Enter');
  await reply(PICTURE_REPLY);
  expect(await sent()).toBe(before + 1);
});

test('after a lost reply the turn is found, and its text is not left in the box to be sent again', async () => {
  await order('replyLost');
  await say('没有回音的花瓶');
  // The saved picture shows that the client has found its turn, so the box is read after that.
  await log().getByText('已自动保存 1 张图片').waitFor();
  expect(await box().inputValue()).toBe('');
  expect(await submissions(client, '没有回音')).toEqual([PAID_ONCE]);
});

test('killed with a pending message, the client replays its turn, saves its picture and never sends it again', async () => {
  // Pictures of earlier tests are still on disk, so the check below is for one more than this.
  const savedBefore = savedFiles(/Agent_/).length;
  await order('replyLate', { value: 600 });
  await say('断电前的台灯');
  // The kill has to fall after the service has taken the message and before the client knows of
  // it. `held` marks that time: the request is logged and its reply is still kept back.
  await expect
    .poll(async () => (await requests('/client/agent')).findLast(({ kind }) => kind === 'submit')?.outcome, {
      timeout: 30_000,
    })
    .toBe('held');
  await client.kill();
  await client.start();
  await signInAgain(client);
  await openAgent();
  await reply(PICTURE_REPLY);
  await picture(1).waitFor();
  await log().getByText('已自动保存 1 张图片').waitFor();
  expect(savedFiles(/Agent_/)).toHaveLength(savedBefore + 1);
  expect(await submissions(client, '断电前')).toEqual([PAID_ONCE]);
  // An empty list means that no message is left for a later start to send.
  expect(await client.page.evaluate(() => localStorage.getItem('orvx-agent-pending-v1:actor-1001'))).toBe(
    '[]',
  );
});

test('each local step is claimed, performed and reported once', async () => {
  await addFile('model-neutral.jpg');
  await addFile('garment-oat.jpg');
  await say('给模特换上这件衣服，出 2 张');
  await reply('共 2 张 · 已完成 2 张 · 失败 0 张');
  await addFile('outfit.mp4');
  await say('裁剪 0 到 1 秒');
  await reply('我在你的电脑上裁剪这段视频。裁剪完成。');
  await say('查找资产库里的视频');
  await reply('我先在你的资产库里找一找。查找结束。');
  await log().locator('video').nth(1).waitFor();
  await screenshots('local-steps');

  // `leaks` are spread in beside the last part of the path, so a single leak would be an extra
  // entry and break the comparison. Three turns give three pairs of claim and complete.
  const calls = (await requests('/client/agent/runs/')).map(({ path, leaks }) => [
    path.split('/').pop(),
    ...leaks,
  ]);
  expect(calls.flat()).toEqual(['claim', 'complete', 'claim', 'complete', 'claim', 'complete']);
  // The client's own records of these steps have to be gone once they are reported.
  await expect.poll(() => storedKeys('orvx-agent-local-v1')).toEqual([]);
});

test('a stopped turn still delivers, and signing out ends the open streams and tells of the open turn', async () => {
  // A stream that is still open is logged as `held`, so this counts the open ones.
  const openStreams = async () =>
    (await requests('/client/agent')).filter(({ outcome }) => outcome === 'held').length;
  await order('finishAfter', { value: 20 });
  await say('很慢的保温杯');
  await client.page.getByRole('progressbar', { name: '步骤进度' }).waitFor();
  await screenshots('running');
  await button('停止后续步骤').click();
  await reply('已停止后续步骤，已经受理的生成任务仍按原任务状态处理。');
  expect(await button('停止后续步骤').count()).toBe(0);
  // Its picture is paid for, and comes without an event.
  await log().getByText('已自动保存 1 张图片').waitFor();

  // Long enough for the turn to be still running at the sign-out.
  await order('finishAfter', { value: 100_000 });
  await say('另一只很慢的保温杯');
  await client.page.getByRole('progressbar', { name: '步骤进度' }).waitFor();
  // Without an open stream here, the zero after the sign-out would prove nothing.
  expect(await openStreams()).toBeGreaterThan(0);
  await button('设置菜单').click();
  await button('退出').click();
  await client.page.getByText(/还有 1 个任务在生成或待保存/).waitFor();
  await expect.poll(openStreams).toBe(0);
  await signInAgain(client);
  await openAgent();
});
