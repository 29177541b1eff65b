/*
 * Takes a talking-head video through its three steps, script, voice and picture, and then breaks
 * the process by lost replies, a kill and a damaged journal. The tests share one client and build
 * on each other: the second sends the video form that the first leaves filled in, and the third
 * deletes records that both have made. What counts throughout is the service's list of
 * submissions, which shows whether a double click, a retry or a restart was charged twice.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { probeMedia } from '../../service/video/ffmpeg';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

/**
 * The local storage key of the requests whose outcome is still open. It holds a JSON list: two
 * entries after two lost replies, `[]` once both are settled.
 */
const JOURNAL = 'orvx.digitalHuman.pending.account-1001';
const photo = join(projectRoot, 'pages/public/showcase/v6/oral.png');

let client: TestClient;
const { axeViolations, button, chooseFiles, inPage, openPage, order, screenshots } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
  await openPage('数字人口播');
});
afterAll(() => client?.close());

const field = (label: string | RegExp) => client.page.getByLabel(label, { exact: true });
const see = (text: string | RegExp) => inPage().getByText(text).first().waitFor();
const journal = () => client.page.evaluate((key) => localStorage.getItem(key), JOURNAL);

async function inspect(name: string): Promise<void> {
  expect(await axeViolations()).toEqual([]);
  await screenshots(name);
}

test('script, voice and video are paid once each, and the video plays, seeks and is saved', async () => {
  await inPage('summary').getByText('帮我写文案').click();
  await field('商品名称').fill('便携榨汁杯');
  await field('核心卖点').fill('十秒出汁，随身带');
  await field('生成数量').fill('2');
  // Two scripts are asked for. `skip: 1` lets the first request through and refuses the second, so
  // the page has to show a script and a refusal side by side.
  await order('pointsRefused', { skip: 1, match: { path: '/client/digital-human/scripts' } });
  await button('生成文案').dblclick();
  await see('额度不足或扣点校验未通过');
  await see('文案 1');
  await inspect('script');

  await button('下一步：配音').click();
  await see('0.5 点');
  await button('生成音频').dblclick();
  await field('音频 1').check();
  await button('播放：音频结果').click();
  // A position above zero proves that the sound really plays, not just that the button was
  // pressed.
  await expect
    .poll(() => inPage('audio').evaluate((audio: HTMLAudioElement) => audio.currentTime))
    .toBeGreaterThan(0);
  await inspect('voice');

  await button('下一步：合成视频').click();
  await chooseFiles([photo]);
  await button('图片质检').click();
  await see('图片可用。');
  await field(/^我确认/).check();
  await see('画面 8 点 · 音频 0.5 点');
  await button('生成视频').dblclick();
  const position = await inPage('[aria-label=视频任务列表] video').evaluate(
    async (video: HTMLVideoElement) => {
      // Browsers may refuse to start a video with sound from code; a muted one is let through.
      video.muted = true;
      await video.play();
      video.currentTime = 5;
      // Seeking ends in a later task, so a listener added right after setting the position still
      // hears the event.
      await new Promise((done) => video.addEventListener('seeked', done));
      video.pause();
      return video.currentTime;
    },
  );
  expect(position).toBeGreaterThanOrEqual(5);
  await inspect('video');

  // The wait is set up together with the click, because a download that started before it would be
  // missed.
  const [download] = await Promise.all([
    client.page.waitForEvent('download'),
    button('下载合成视频').first().click(),
  ]);
  expect(download.suggestedFilename()).toMatch(/^digital-human-dhv_\w+\.mp4$/);
  expect(await probeMedia(await download.path())).toMatchObject({ width: 360, height: 640, hasSound: true });
  // Drops the refused script request. Left are one script, one voice and one video, though each
  // button was double-clicked.
  expect((await submissions(client)).filter(({ accepted }) => accepted > 0)).toEqual([
    PAID_ONCE,
    PAID_ONCE,
    PAID_ONCE,
  ]);
  await button('视频 491.5 点').waitFor();

  await inPage('summary').getByText('历史记录').click();
  await button('重新生成').click();
  await see('数字人图片已就绪：历史图片');
  await inspect('history');
  // History brings back the picture but the confirmation is given anew. The next test presses the
  // video button at once and relies on this tick.
  await field(/^我确认/).check();
});

test('requests whose replies are lost are adopted after a kill and never sent again', async () => {
  const before = (await submissions(client)).length;
  // The lists fail too, so both outcomes stay open.
  await order('replyLost', { times: 0, match: { path: '/client/digital-human/t' } });
  await button('生成视频').click();
  await see(/^任务正在后台确认/);
  // The second press must find the open request and not start another: the page reports 0 new
  // tasks and 1 still being looked up.
  await button('生成视频').click();
  await see('已提交 0 个视频合成任务，1 个原任务仍在查询。');
  await button('2 配音').click();
  await button('生成音频').click();
  await see(/^音频任务正在后台确认/);

  await client.kill();
  await client.start();
  // Replies stay lost until the order is withdrawn. This happens before signing in, so that the
  // page can get its lists when it looks for the two open requests.
  await client.control('DELETE', '/scenarios', {});
  await signInAgain(client);
  // Both requests outlived the kill. A missing journal becomes an empty string, which `JSON.parse`
  // rejects, so the test fails then too.
  expect(JSON.parse((await journal()) ?? '')).toHaveLength(2);
  await openPage('数字人口播');
  await expect.poll(journal).toBe('[]');
  await button('3 视频').click();
  // One video is from the first test, the other is the adopted one.
  await expect.poll(() => inPage('[aria-label=视频任务列表]').getByText('已完成').count()).toBe(2);
  // Exactly one video and one voice since `before`: neither the second press nor the restart sent
  // anything again.
  expect((await submissions(client)).slice(before)).toEqual([PAID_ONCE, PAID_ONCE]);
});

test('a deleted record stays hidden after a reload of the lists', async () => {
  await inPage('summary').getByText('历史记录').click();
  await button('删除').first().click();
  await button('确认删除').click();
  await see('任务记录已从本地删除。');
  await button('2 配音').click();
  await button('删除音频').first().click();
  await button('确认删除').click();
  await button('刷新历史音频').click();
  // There were two voice tasks, one from the first test and one adopted. With one deleted, the
  // reload must count 1 and not bring it back.
  await see('已加载 1 条历史音频任务。');
});

test('a damaged journal is kept and nothing is sent', async () => {
  const before = await submissions(client);
  // Valid JSON, but not the list that the page keeps here. Nothing puts the entry right
  // afterwards, so a test added below starts with it.
  await client.page.evaluate((key) => localStorage.setItem(key, '{}'), JOURNAL);
  await button('1 文案').click();
  await field('文案内容').fill('今晚八点直播间上新。');
  await button('下一步：配音').click();
  await button('生成音频').click();
  await see(/^本地任务记录需修复，已保留原记录/);
  expect(await journal()).toBe('{}');
  // Compares the whole list, so one new request of any kind would fail here.
  expect(await submissions(client)).toEqual(before);
});

test('a script is rewritten once by a double click', async () => {
  const before = (await submissions(client)).length;
  await button(/^1\s*文案/).click();
  await field('文案内容').fill('这只杯子十秒出汁。');
  await inPage('summary').getByText('改写文案').click();
  await button('改写文案').dblclick();
  await see(/^文案已改写，本次消耗/);
  expect(await field('文案内容').inputValue()).not.toBe('这只杯子十秒出汁。');
  // The slice starts at the old length, so a second rewrite from the double click would show as an
  // extra entry.
  expect((await submissions(client)).slice(before)).toEqual([PAID_ONCE]);
});
