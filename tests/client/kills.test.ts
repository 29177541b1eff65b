/*
 * Kills the page, the browser or the whole client at a random moment while it makes a picture,
 * then brings it back and lets the same user go on until the picture is saved. `getPicture` plays
 * that user before and after the kill, and reads the stored tasks to decide whether to wait, to
 * move the clock or to press again. Each road ends by comparing the service's record with the new
 * files: one payment, one picture, one copy.
 */
import { isAt } from '../../pages/tasks/records/requestStage';
import './ownDisplay';
import { createHash, randomInt } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { storedTasks } from './storedTasks';
import { submissions } from './submissions';

// A long run: ORVX_LONG_TESTS=1 npx vitest run --project client kills
const roads = process.env.ORVX_LONG_TESTS ? 100 : 3;
const parts = ['page', 'browser', 'everything'] as const;

/** By then a request has arrived, or never will. The client waits longer, so its clock is put forward. */
const ARRIVED_MS = 15_000;

let client: TestClient;
beforeAll(async () => {
  client = await launchClient({ patient: true });
  await signIn(client);
});
afterAll(() => client?.close());

/** What each saved picture shows, by the name of its file. */
function pictures(): Map<string, string> {
  const folder = join(client.home, 'Pictures/domestic/multi_image');
  // The folder may not exist before the first picture is saved, which counts as no pictures.
  const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith('.jpg')) : [];
  const digest = (name: string) => createHash('sha256').update(readFileSync(join(folder, name)));
  return new Map(names.map((name) => [name, digest(name).digest('hex')]));
}

/** Presses whenever no new card says that the client is at work, until there is a picture. */
async function getPicture(prompt: string, isNewest: boolean, earlier: readonly string[]): Promise<void> {
  const { page } = client;
  // Needed on every call, because `fastForward` below works on this page's clock and a kill brings
  // a new page.
  await page.clock.install();
  await page.getByRole('button', { name: '图片生成', exact: true }).first().click();
  if (isNewest) {
    await page.getByLabel('模型', { exact: true }).focus();
    for (const key of ['ArrowDown', 'End', 'Enter']) await page.keyboard.press(key);
  }
  const write = (text: string) => page.getByRole('textbox', { name: '生成提示词' }).fill(text);
  await write(prompt);
  // Has no limit of its own: it returns once a picture is saved, and otherwise the test's timeout
  // ends it.
  for (let since = Date.now(); ; await wait(200)) {
    // Tasks of earlier roads are left out, or their saved pictures would end the wait at once.
    const tasks = (await storedTasks(client)).filter(({ id }) => !earlier.includes(id));
    if (tasks.some((task) => isAt(task, 'saved'))) return;
    // A request of the newest model that never arrived says so, and another text frees the form.
    const isLost = tasks.some((task) => isAt(task, 'missing'));
    const isAtWork = tasks.some((task) =>
      isAt(task, 'preparing', 'unanswered', 'running', 'saving', 'unsaved'),
    );
    if (isAtWork && Date.now() - since < ARRIVED_MS) continue;
    // Starts the 15 seconds anew, so that the client gets real time to act after each jump of 16
    // minutes or each press.
    since = Date.now();
    if (isAtWork) await page.clock.fastForward('16:00');
    else {
      if (isLost) await write(`${prompt}，换一只`);
      await page.getByRole('button', { name: /^(立即生成图片|继续生成)$/ }).click();
    }
  }
}

test(`killed while it makes a picture, ${roads} times, the client lets its user pay once and loses nothing`, {
  timeout: roads * 60_000,
}, async () => {
  for (let road = 1; road <= roads; road += 1) {
    const prompt = `第${road}只杯子`;
    const isNewest = randomInt(2) === 0;
    const before = pictures();
    const earlier = (await storedTasks(client)).map(({ id }) => id);
    // Takes the parts in turn: road 1 kills the browser, road 2 everything, road 3 the page.
    const part = parts[road % parts.length] ?? 'everything';
    const moment = randomInt(8_000);
    // Not awaited, so that the kill can fall into the middle of it. Its calls fail when the page
    // goes, and that is expected here.
    const interrupted = getPicture(prompt, isNewest, earlier).catch(() => {});
    await wait(moment);
    await (part === 'everything' ? client.kill() : client.killPart(part));
    // The first user must have stopped before the second begins, or both could press.
    await interrupted;
    // After a killed page the host still runs and `killPart` has connected again. The other two
    // kills end the host.
    if (part !== 'page') await client.start();
    await signInAgain(client);
    // Gets the same `earlier` as before the kill, so a picture that was already saved ends this
    // call without another press.
    await getPicture(prompt, isNewest, earlier);

    const sent = await submissions(client, prompt);
    const made = [...pictures()].filter(([name]) => !before.has(name));
    // The road is part of the object only so that a failure shows its model, part and moment.
    // `pictures` counts different contents and `copies` counts files, so one picture saved twice
    // would give 1 and 2.
    expect({
      road: `${isNewest ? 'newest' : 'older'} model, ${part} killed after ${moment} ms`,
      mostReceived: Math.max(...sent.map(({ received }) => received)),
      paid: sent.reduce((total, { paid }) => total + paid, 0),
      pictures: new Set(made.map(([, picture]) => picture)).size,
      copies: made.length,
    }).toEqual({ road: expect.any(String), mostReceived: 1, paid: 1, pictures: 1, copies: 1 });
  }
});
