/*
 * Goes through the whole client as a user would and keeps what it saw. `walk` starts a client,
 * lets `orderOnEveryPage` place the orders of `steps` and wait for their files, and then has
 * `photographEveryPage` take the screenshots. Pictures and saved files end up in one folder, also
 * when the walk fails halfway. `orderOnEveryPage` can be used alone, with any started client.
 */
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { drive } from '../../tests/client/drive';
import { everyPage } from '../../tests/client/everyPage';
import { launchClient, type TestClient } from '../../tests/client/launchClient';
import { signIn } from '../../tests/client/signIn';
import { projectRoot } from '../projectRoot.mjs';
import { addSampleLibrary } from './sampleLibrary';
import { settle } from './settle';
import { steps } from './steps';

/**
 * Limits each single action on the page and, counted anew, the wait for files after the last
 * order.
 */
const PATIENCE_MS = 120_000;

/**
 * Orders something on each page as a user would. Keeps the saved files, and a screenshot of every page in both
 * markets at both window sizes.
 */
export async function walk(serviceOptions: string[]): Promise<void> {
  // A folder named in the environment wins. Otherwise the digits of the ISO time, cut to fourteen,
  // give year to second in UTC. The choice is put into the environment, where other code in this
  // process can read it too.
  process.env.ORVX_SHOTS ||= join(
    projectRoot,
    'walk',
    new Date().toISOString().replace(/\D/g, '').slice(0, 14),
  );
  const folder = process.env.ORVX_SHOTS;
  const client = await launchClient({ serviceOptions, environment: { ORVX_DEV_BRIDGE_PORT: '0' } });
  try {
    await client.page.screenshot({ path: join(folder, '00 登录.png') });
    await orderOnEveryPage(client);
    await photographEveryPage(client);
  } catch (error) {
    await client.page.screenshot({ path: join(folder, 'failed.png') });
    throw error;
  } finally {
    // Copied before the client closes, because its home folder is a temporary one.
    cpSync(join(client.home, 'Pictures'), join(folder, 'Pictures'), { recursive: true });
    await client.close();
    console.log(`Screenshots and saved files are in ${folder}`);
  }
}

export async function orderOnEveryPage(client: TestClient): Promise<void> {
  const driver = { ...drive(() => client), page: client.page };
  // The longer timeout stays on the page after this function returns.
  client.page.setDefaultTimeout(PATIENCE_MS);
  await addSampleLibrary(client.userData);
  await signIn(client);
  for (const { entry, order } of steps) {
    console.log(`Ordering on ${entry}`);
    await driver.openPage(entry);
    await order(driver);
  }
  const deadline = Date.now() + PATIENCE_MS;
  for (;;) {
    // Counted afresh in each round. A step without `files` is never missing, and more files than
    // expected are fine.
    const missing = steps.filter(
      ({ files }) => files && driver.savedFiles(files.pattern).length < files.count,
    );
    // This comes before the deadline check, so files that are complete in a late round still
    // count.
    if (missing.length === 0) return;
    if (Date.now() > deadline) throw new Error(`Files are missing: ${missing.map(({ entry }) => entry)}`);
    await wait(250);
  }
}

async function photographEveryPage(client: TestClient): Promise<void> {
  const { button, openPage, screenshots } = drive(() => client);
  // Each folder numbers its own pictures: the third one in `domestic` gets a name that starts with
  // `03`.
  const counts = new Map<string, number>();
  async function photograph(folder: string, label: string): Promise<void> {
    const number = (counts.get(folder) ?? 0) + 1;
    counts.set(folder, number);
    await client.page.mouse.move(0, 0);
    await settle(client.page);
    await screenshots(`${folder}/${String(number).padStart(2, '0')} ${label}`);
  }

  console.log('Taking screenshots');
  // The next page is not opened until the picture of this one is taken.
  for await (const { market, label } of everyPage(client)) await photograph(market, label);
  await openPage('全部功能');
  await photograph('domestic', '全部功能');
  await button('设置菜单').click();
  await button('外部 Agent').click();
  await photograph('domestic', '外部 Agent');
  await openPage('创作画布');
  await button(/^打开画布/)
    .first()
    .click();
  await photograph('domestic', '画布');
}
