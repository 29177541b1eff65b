/*
 * Works a running client with real mouse and keyboard input and counts the submissions, to check
 * which presses on a paid button place an order. The first test double-clicks where a list option
 * has just lain, the second presses Enter again after a finished batch. In both, the refused press
 * must leave a visible notice and no submission, and a later deliberate press must order exactly
 * once. One signed-in client serves both tests in turn, so the second counts only what comes after
 * its own start. The display import stands first because it sets `DISPLAY` before the client is
 * launched.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { driveBoard } from './driveBoard';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

/**
 * Handed to the helpers as a function, since they are made before `beforeAll` assigns the client.
 */
let client: TestClient;
const { button, chooseFiles, openPage } = drive(() => client);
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
  // The raw coordinates hit whatever lies there at that moment: the first click the option, the
  // second the button that the closed list uncovers.
  await page.mouse.dblclick(choice.x, choice.y);
  await page.locator('[popover]').getByText('为防误扣点未执行，请稍后再点').waitFor();
  expect(await submissions(client)).toEqual([]);

  // The pointer rests.
  await page.waitForTimeout(1_000);
  // There is no move in between, so only the rest sets this press apart from the refused one.
  await page.mouse.down();
  await page.mouse.up();
  await expect.poll(() => submissions(client)).toEqual([PAID_ONCE]);
});

test('a second Enter after a notice orders nothing and is told, and the Tab key makes the next one count', async () => {
  const { page } = client;
  const { keyboard } = page;
  const before = (await submissions(client)).length;
  // Leaves out the orders of the test before.
  const sent = async () => (await submissions(client)).slice(before);
  await openPage('详情页批量');
  await chooseFiles([join(projectRoot, 'pages/public/showcase/v6/mug.jpg')]);
  await button('开始批量生成').click();
  await page.getByRole('dialog').getByText('批量任务已全部完成').waitFor();
  // Sooner after the click, a press would count as decided with it, before the end.
  await page.waitForTimeout(3_100);
  // This Enter answers the finished dialog. The next one must not be sent until the focus is back
  // on the paid button, hence the poll.
  await keyboard.press('Enter');
  const isFocused = (element: Element) => element === document.activeElement;
  await expect.poll(() => button('开始批量生成').evaluate(isFocused)).toBe(true);
  await keyboard.press('Enter');
  await page.getByRole('log', { name: '任务动态' }).getByText('为防误扣点未执行').last().waitFor();
  await keyboard.press('Tab');
  await keyboard.press('Shift+Tab');
  // The one submission is the batch itself. The refused Enter added none, and neither did leaving
  // the button and coming back.
  expect(await sent()).toEqual([PAID_ONCE]);
  await keyboard.press('Enter');
  await expect.poll(sent).toEqual([PAID_ONCE, PAID_ONCE]);
});
