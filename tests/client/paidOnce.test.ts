/*
 * Breaks the way from a paid order to its saved file at several points and checks that each
 * picture is charged once and still arrives. The faults are a refused charge, replies from a
 * gateway, damaged or deleted storage and a folder that can't be written. After each,
 * `expectPaidAndSaved` or a direct count compares the submissions and files with the pictures
 * ordered so far. Every test gets its own client and login, so these counts are totals that start
 * from zero.
 */
import './ownDisplay';
import { copyFileSync, existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { isBrowserUpToDate } from '../shell/isBrowserUpToDate';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { enterLogin, signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

let client: TestClient;
const { axeViolations, button, chooseFiles, inPage, openPage, order, savedFiles, screenshots } = drive(
  () => client,
);

beforeEach(async () => {
  client = await launchClient({ serviceOptions: ['--plain'], patient: true });
  await signIn(client);
  await openPage('白底图');
});
afterEach(() => client?.close());

const files = () => savedFiles(/\.(?:png|jpg)$/);

/**
 * Makes one orange square and copies it under numbered names, such as `photo-1.png`. All have the
 * same bytes, so only the name tells them apart, and each round needs a prefix of its own.
 */
async function choosePhotos(prefix: string, count: number): Promise<void> {
  const paths = Array.from({ length: count }, (_, index) => join(client.root, `${prefix}-${index + 1}.png`));
  const first = join(client.root, 'photo.png');
  await sharp({ create: { width: 512, height: 512, channels: 3, background: '#c84' } }).toFile(first);
  for (const path of paths) copyFileSync(first, path);
  await chooseFiles(paths);
}

/** One submission, one charge and one whole file for each picture. */
async function expectPaidAndSaved(count: number): Promise<void> {
  // `count` is the total since the test began, not that of the last round.
  await expect.poll(files, { timeout: 200_000 }).toHaveLength(count);
  // Requests that were never accepted, such as the refused one, are left out of the comparison.
  const accepted = (await submissions(client)).filter(({ accepted }) => accepted > 0);
  expect(accepted).toEqual(Array.from({ length: count }, () => PAID_ONCE));
  // Resizing has to decode the picture, so a file that was only partly written makes this throw.
  for (const name of files())
    await sharp(join(client.home, 'Pictures', name))
      .resize(8)
      .toBuffer();
}

// Takes minutes on a busy machine; the simulation's flow `largeBatch` covers it in every run.
test.runIf(process.env.ORVX_LONG_TESTS)(
  '125 photos: one press sends all, and the next only the refused one',
  { timeout: 300_000 },
  async () => {
    await choosePhotos('photo', 125);
    // The first 124 requests pass and the last of the 125 is refused, which leaves exactly one for
    // the second press.
    await order('pointsRefused', { skip: 124 });
    await button('开始生成').click();
    await expectPaidAndSaved(124);
    await client.page.getByText('本次只生成 1 张，其余 124 张不重复生成').waitFor();
    await button('开始生成').click();
    await expectPaidAndSaved(125);
  },
);

test('redirected submits and damaged storage lose nothing and pay nothing twice', {
  timeout: 300_000,
}, async () => {
  const journal = join(client.userData, 'page-storage.journal');
  const startAgain = async () => {
    await client.start();
    await signInAgain(client);
    await openPage('白底图');
  };
  let sent = 0;
  /** A gateway answers for the service, so only the stored record leads to the picture. */
  const submit = async (status: number) => {
    await order('gatewayReply', { value: status });
    // The rising number gives each round a new photo, so its order is not taken for a repeat of an
    // earlier one.
    await choosePhotos(`round-${++sent}`, 1);
    await button('开始生成').click();
    await inPage().getByText('提交待确认').first().waitFor();
  };
  // Cuts the end off the stored task list, which breaks its JSON, and closes the window right
  // after. The call is not awaited, since it takes away the page that would give the answer.
  const cutTaskList = (characters: number) =>
    client.page.evaluate((characters) => {
      const key =
        Object.keys(localStorage).find((key) => /^orvx\.generation\.tasks.*actor-\d+$/.test(key)) ?? '';
      localStorage.setItem(key, (localStorage.getItem(key) ?? '').slice(0, -characters));
      void orvanta.closeWindow();
    }, characters);

  await choosePhotos('refused', 1);
  const folder = inPage().getByLabel('输出目录');
  const absolute = await folder.inputValue();
  // A path that is not absolute is turned down before anything is ordered; the total of 1 further
  // down would show an extra order.
  await folder.fill('~/pics');
  await button('开始生成').click();
  await inPage().getByText('输出目录需要填写完整路径').waitFor();
  await screenshots('relative-folder');
  await folder.fill(absolute);

  await order('documentResult', { times: 2 });
  await submit(302);
  // Read while the client still runs, so the text holds the state right after the submit.
  const text = readFileSync(journal, 'utf8');
  await client.quit();
  // The journal now ends where the request was stored and not sent yet.
  const sentAt = text.indexOf('\\"unknown\\"');
  // `indexOf` gives -1 if the mark is not there, and the cut below would then be made at the wrong
  // place. The quotes are escaped because the record is JSON inside a JSON string.
  expect(sentAt).toBeGreaterThan(0);
  // The cut falls in the middle of an entry, so the reader also meets a broken last one. Without
  // the condition, the journal stays whole and the same restart is checked with it.
  if (isBrowserUpToDate(client.userData)) writeFileSync(journal, text.slice(0, sentAt));
  await startAgain();
  await expectPaidAndSaved(1);

  await submit(307);
  await client.quit();
  // With the browser's own storage deleted, the tasks have to come back from what else is in the
  // user data.
  rmSync(join(client.userData, 'browser/Default/Local Storage'), { recursive: true });
  await startAgain();
  await expectPaidAndSaved(2);

  await submit(429);
  // One character only breaks the end of the list; its last task must still be read and its
  // picture saved.
  await cutTaskList(1);
  await client.quit();
  await startAgain();
  await expectPaidAndSaved(3);

  // Fifty characters reach into a record, so a task is really lost and the user has to be told.
  await cutTaskList(50);
  await client.quit();
  await client.start();
  await enterLogin(client);
  await client.page.getByRole('alertdialog', { name: '部分任务记录已损坏' }).waitFor();
  await screenshots('lost-tasks');
  expect(await axeViolations()).toEqual([]);
  // Enter alone must close the notice, without a Tab or a click before it.
  await client.page.keyboard.press('Enter');
  await client.page.getByRole('alertdialog').waitFor({ state: 'detached' });
});

test('pictures that can not be saved are not ordered again, and are saved as soon as the folder works', {
  timeout: 200_000,
}, async () => {
  const folder = inPage().getByLabel('输出目录');
  const usual = await folder.inputValue();
  for (const [place, model] of ['image_nanoBanana2', 'image_gpt_2_5'].entries()) {
    const blocked = join(client.root, `disk-${place}`);
    // An ordinary file stands where the folder should be, so `results` can't be created under it
    // and every save fails.
    writeFileSync(blocked, '');
    await inPage().getByLabel('图片模型').selectOption(model);
    await folder.fill(join(blocked, 'results'));
    await choosePhotos(model, 2);
    await button('开始生成').click();
    await inPage()
      .getByText(/^图片已生成，系统会继续尝试保存/)
      .waitFor();
    await screenshots(`unsaved-${place}`);
    await folder.fill(usual);
    // `force` skips the wait for an enabled button, so the press is made in any state. It must not
    // order the unsaved pictures again.
    await button('开始生成').click({ force: true });

    rmSync(blocked);
    // The recursive list counts the folder `results` as well, so two saved pictures give 3, hence
    // more than 2. Until the folder exists, the count is 0.
    const saved = () => (existsSync(blocked) ? readdirSync(blocked, { recursive: true }).length : 0);
    await expect.poll(saved, { timeout: 100_000 }).toBeGreaterThan(2);
    // Two pictures for each model: 2 submissions after the first round and 4 after the second.
    expect(await submissions(client)).toEqual(Array(2 * (place + 1)).fill(PAID_ONCE));
  }
});
