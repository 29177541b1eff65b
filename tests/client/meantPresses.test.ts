import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { driveBoard } from './driveBoard';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

let client: TestClient;
const { chooseFiles, openPage } = drive(() => client);
const { pointIn } = driveBoard(() => client);
beforeAll(async () => {
  client = await launchClient();
  await signIn(client);
});
afterAll(() => client?.close());

test('after a choice that lay over the paid button, a double click buys nothing and says so, and the next press orders', async () => {
  const { page } = client;
  await openPage('白底图');
  await chooseFiles([join(projectRoot, 'pages/public/showcase/v6/mug.jpg')]);
  const models = page.getByLabel('图片模型');
  await models.click();
  // It lies over 开始生成.
  const choice = await pointIn(models.locator('option').last());
  await page.mouse.dblclick(choice.x, choice.y);
  await page.getByText('为防误扣点未执行，请稍后再点').waitFor();
  expect(await submissions(client)).toEqual([]);

  // The pointer rests.
  await page.waitForTimeout(1_000);
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(() => submissions(client)).toEqual([PAID_ONCE]);
});
