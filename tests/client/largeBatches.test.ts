/*
 * Sends batches of 100 outfits or 150 product lines through a real client and checks that each
 * request is paid once and each result saved, despite lost replies, a kill or full page storage.
 * Each test opens a client of its own, fills a form and gives the service its orders before it
 * presses start. The results are then compared from several sides: the service's submissions, the
 * saved files and, in some tests, the stored tasks. The tests run only when `ORVX_LONG_TESTS` is
 * set.
 */
import './ownDisplay';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { storedTasks } from './storedTasks';
import { PAID_ONCE, submissions, submissionsUnderWay } from './submissions';

// A long run: ORVX_LONG_TESTS=1 npx vitest run --project client largeBatches
// `pages/pose/outfit/batchStorage.test.ts` checks write cost and full storage in every run.

const picture = (name: string) => join(projectRoot, `service/pictures/${name}.webp`);
/**
 * Passed to each poll that waits for a whole batch, in place of the much shorter default.
 */
const SLOW = { timeout: 400_000, interval: 500 };
const MODELS = ['image_nanoBanana2', 'image_gpt_2_5'];

let client: TestClient;
const { button, inPage, openPage, order, requests, savedFiles } = drive(() => client);
const field = (label: string) => client.page.getByLabel(label, { exact: true });
const sentCount = async () => (await requests()).filter(({ kind }) => kind === 'submit').length;

async function open(page: string): Promise<void> {
  client = await launchClient({ serviceOptions: ['--plain'], patient: true });
  await signIn(client);
  await openPage(page);
}

async function loseEveryThirdReply(count: number): Promise<void> {
  // For 100 requests the skips are 0, 3, 6 up to 99, which makes 34 orders. The first test expects
  // exactly 34 dropped replies.
  for (let skip = 0; skip < count; skip += 3) await order('replyLost', { skip });
}

async function fillOutfitBatch(model: string): Promise<void> {
  await open('批量换装');
  const idle = () => button(/^(开始生成|添加服装和底图)/).waitFor();
  for (const [chooser, names] of [
    ['本地批量添加衣服', ['garment', 'garment2']],
    ['本地批量添加模特', ['poses/model-stand']],
  ] as const) {
    // The next files are given only once the page shows its start or add button again.
    await idle();
    await field(chooser).setInputFiles(names.map(picture));
    await field('换装参考图').getByText(`已选 ${names.length} 张`, { exact: true }).waitFor();
  }
  await idle();
  await field('优先避开重复姿势').uncheck();
  await field('换装生成模型').selectOption(model);
  // Two garments on one model picture make two pairs, and 50 of each make the batch of 100.
  await field('统一张数').fill('50');
  await loseEveryThirdReply(100);
}

async function fillLines(): Promise<void> {
  await open('详情页批量');
  // Read once and shared by all 150 files, which differ only in name.
  const buffer = readFileSync(picture('w-tumbler'));
  await inPage('[type=checkbox]:checked').first().waitFor();
  await inPage('input[type=file]')
    .first()
    .setInputFiles(
      Array.from({ length: 150 }, (_, n) => ({ name: `${n}.webp`, mimeType: 'image/webp', buffer })),
    );
}

/** Takes all the room that page storage has, but for the given number of characters. */
const fillStorage = (left = 0) =>
  client.page.evaluate((left) => {
    // Holds the room that is to stay free while the rest is filled. Emptying it at the end gives
    // exactly that room back.
    localStorage.setItem('filler.left', 'x'.repeat(left));
    // Tries each size once, from 4,194,304 characters down to 1. With room for 5, the piece of 4
    // fits, 2 doesn't and 1 does. A piece that fails leaves the earlier filler as it was.
    for (let size = 2 ** 22; size >= 1; size /= 2) {
      try {
        localStorage.setItem('filler', (localStorage.getItem('filler') ?? '') + 'x'.repeat(size));
      } catch {
        // A smaller piece may still fit.
      }
    }
    localStorage.setItem('filler.left', '');
  }, left);

/** Presses the button, waits for the requests and the files, and prints how long that took. */
async function runToEnd(name: string, count: number, files: number): Promise<void> {
  // Must be in place before the click, as the observer reports only tasks that run after it.
  await client.page.evaluate(`
    window.longTasks = [];
    new PerformanceObserver((list) => longTasks.push(...list.getEntries().map(({ duration }) => duration)))
      .observe({ type: 'longtask' });
  `);
  const start = Date.now();
  await button(name).click();
  // Waits for the exact number: a batch that sends too many requests between two looks never
  // matches and times out.
  await expect.poll(sentCount, SLOW).toBe(count);
  const sentAfter = Date.now() - start;
  await expect.poll(() => savedFiles().length, SLOW).toBe(files);
  // The list is gone if the host had to reload a frozen page.
  const longTasks = await client.page.evaluate<number[]>('longTasks');
  console.log(
    `all sent after ${sentAfter} ms, all saved after ${Date.now() - start} ms;`,
    `${longTasks.length} tasks over 50 ms, the longest ${Math.max(0, ...longTasks)} ms`,
  );
}

afterEach(() => client?.close());

describe.runIf(process.env.ORVX_LONG_TESTS)('large batches', { timeout: 900_000 }, () => {
  test.each(MODELS)(
    '100 outfits on %s with a third of the replies lost: 100 charges, 100 files',
    async (model) => {
      await fillOutfitBatch(model);
      await runToEnd('开始生成（100 张）', 100, 100);
      await inPage('[aria-label=后台任务]').waitFor({ state: 'detached' });
      expect(await submissions(client)).toEqual(Array(100).fill(PAID_ONCE));
      expect(savedFiles()).toHaveLength(100);
      expect((await requests()).filter(({ outcome }) => outcome === 'dropped')).toHaveLength(34);
    },
  );

  test.each(MODELS)(
    '100 outfits on %s, killed while sending: the sent are saved, the rest cancelled',
    async (model) => {
      await fillOutfitBatch(model);
      // Comes on top of the lost replies that `fillOutfitBatch` has ordered. It holds replies back
      // after the first 40, so that the kill finds requests still open.
      await order('replyLate', { value: 600, skip: 40, times: 0 });
      await button('开始生成（100 张）').click();
      await expect.poll(() => submissionsUnderWay(client), SLOW).toBe(4);
      await client.kill();
      // Counted after the kill, when no further request can leave the client.
      const sent = await sentCount();
      // Belongs between kill and start, so that the returning client doesn't meet the scenarios
      // set for the first run.
      await client.control('DELETE', '/scenarios', {});
      await client.start();
      await signInAgain(client);
      await openPage('批量换装');
      await expect.poll(() => savedFiles().length, SLOW).toBe(sent);
      await inPage('[aria-label=后台任务]').waitFor({ state: 'detached' });
      expect(await submissions(client)).toEqual(Array(sent).fill(PAID_ONCE));
      expect(savedFiles()).toHaveLength(sent);
      const statuses = (await storedTasks(client)).map(({ status }) => status).sort();
      // Sorting puts the cancelled first, because `取` comes before `完` in code order. With 44
      // sent, 56 cancelled are followed by 44 finished.
      expect(statuses).toEqual([...Array(100 - sent).fill('已取消生成'), ...Array(sent).fill('已完成')]);
      console.log(`${sent} sent before the kill`);
    },
  );

  test('150 lines are each paid once and saved', async () => {
    await fillLines();
    // One request per line brings nine files, so 150 requests end in 1,350 files.
    await runToEnd('开始批量生成', 150, 150 * 9);
    expect(await submissions(client)).toEqual(Array(150).fill(PAID_ONCE));
  });

  test.each(MODELS)(
    'full storage saves the outfits sent to %s, and refuses the next batch',
    async (model) => {
      await fillOutfitBatch(model);
      // Passes over 96 requests and delays the last four, so that some results are still to come
      // when storage fills up.
      await order('replyLate', { value: 5, skip: 96, times: 4 });
      await button('开始生成（100 张）').click();
      await expect.poll(sentCount, SLOW).toBe(100);
      await fillStorage();
      // Makes sure that the test means something: at least one file must be saved after storage is
      // full.
      expect(savedFiles().length).toBeLessThan(100);
      await expect.poll(() => savedFiles().length, SLOW).toBe(100);
      await inPage('[aria-label=后台任务]').waitFor({ state: 'detached' });
      expect((await storedTasks(client)).map(({ status }) => status)).toEqual(Array(100).fill('已完成'));

      // Leaves 50,000 characters, which is too little for another batch. The page must say so
      // before it sends anything, hence still 100 submissions below.
      await fillStorage(50_000);
      await button('开始生成（100 张）').click();
      await inPage()
        .getByText(/请检查(?:磁盘空间|本地存储)/)
        .first()
        .waitFor();
      expect(await submissions(client)).toEqual(Array(100).fill(PAID_ONCE));
      expect(savedFiles()).toHaveLength(100);
    },
  );

  test('full storage records 150 lines that were sent, and refuses the next run', async () => {
    await fillLines();
    // The tasks take a minute, so that they end after storage is full.
    await order('finishAfter', { value: 20, times: 0 });
    await button('开始批量生成').click();
    await expect.poll(sentCount, SLOW).toBe(150);
    await fillStorage();
    // As above, storage has to be full before the last files are saved.
    expect(savedFiles().length).toBeLessThan(150 * 9);
    await client.page.getByText('批量任务已全部完成，共 150 条').waitFor(SLOW);
    await client.page.waitForTimeout(2_500);
    await button('知道了').click();
    await button('开始批量生成').click();
    await inPage().getByText('本地存储空间不足').waitFor();
    // After a kill the statuses can't come from the old page's memory, so they show what was
    // really recorded.
    await client.kill();
    await client.start();
    expect((await storedTasks(client)).map(({ status }) => status)).toEqual(Array(150).fill('已完成'));
    expect([await submissions(client), savedFiles().length]).toEqual([Array(150).fill(PAID_ONCE), 150 * 9]);
  });
});
