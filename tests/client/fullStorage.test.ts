/*
 * Orders pictures under two accounts of one client and checks that neither a full localStorage nor
 * a kill loses a result or charges twice. The first account signs out with its order outstanding,
 * the second orders after `fillStorage`, and the first one's files must arrive once it signs in
 * after `client.start()`. One client serves the whole test, so the file counts add up from step to
 * step.
 */
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

const photos = ['mug', 'lamp', 'leaf', 'hero', 'product-a'].map((name) =>
  join(projectRoot, `pages/public/showcase/v6/${name}.jpg`),
);

let client: TestClient;
const { button, chooseFiles, openPage, order, savedFiles } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
afterAll(() => client?.close());

const files = () => savedFiles(/\.jpg$/);

/** The accounts of an agency have made so many pictures that no other character fits. */
const fillStorage = () =>
  client.page.evaluate(() => {
    const createdAt = new Date().toISOString();
    // A refused write halves `count`, from 2,000 by way of 1,000 and 500 down to 1 and then 0,
    // which ends the loop. It therefore stops once even a list with a single record is refused.
    for (let [account, count] = [9_000, 2_000]; count > 0; account += 1) {
      const pictures = Array.from({ length: count }, (_, index) => ({
        id: `${account}-${index}`,
        page: 'white',
        businessMode: 'domestic',
        status: '已完成',
        createdAt,
        details: { pictureKey: `${account}-${index}`.padEnd(64) },
      }));
      try {
        localStorage.setItem(`orvx.pictures.made.v1:account:actor-${account}`, JSON.stringify(pictures));
      } catch {
        count = Math.floor(count / 2);
      }
    }
  });

test('on a computer whose page storage is full of finished work, each account can order, also after a kill', async () => {
  await openPage('白底图');
  await order('finishAfter', { value: 6, times: 3 });
  await chooseFiles(photos.slice(0, 3));
  await button('开始生成').click();
  await expect.poll(async () => (await submissions(client)).length).toBe(3);

  await button('设置菜单').click();
  await button('退出').click();
  await fillStorage();
  await signInAgain(client, 'other');
  await openPage('白底图');
  await chooseFiles(photos.slice(3));
  await button('开始生成').click();
  // Two and not five: the three pictures of the first account are still outstanding when the
  // client is killed.
  await expect.poll(files).toHaveLength(2);
  await client.kill();

  await client.start();
  await signInAgain(client, 'main');
  await expect.poll(files).toHaveLength(5);
  expect(await submissions(client)).toEqual(photos.map(() => PAID_ONCE));
});
