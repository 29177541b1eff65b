/*
 * Lets the service offer updates of different kinds and follows each to its end: refused, left to
 * the browser, put off or opened. `offer` sets the kind and reloads the page, `downloads` shows
 * what lies on disk, and `client.user.opened()` what was handed to the system. One client serves
 * the tests in order, so files and opened entries of earlier tests are still there for later ones.
 */
import './ownDisplay';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';

let client: TestClient;
const { axeViolations, button, order } = drive(() => client);
beforeAll(async () => {
  client = await launchClient();
});
afterAll(() => client?.close());

/** The version is checked once for each page load. */
async function offer(value: string): Promise<void> {
  // Earlier orders are dropped first, so that the reload meets only the new one.
  await client.control('DELETE', '/scenarios', {});
  await order('updateOffered', { value, times: 0 });
  await client.page.reload();
  await client.page.getByRole('dialog', { name: '新版本' }).waitFor();
}

function downloads(): string[] {
  const folder = join(client.userData, 'updates');
  // Before the first download the folder may not exist, and reading it would throw.
  return existsSync(folder) ? readdirSync(folder) : [];
}

test.each([
  ['wrongDigest', /安装包校验失败/],
  ['wrongSize', /安装包大小与下发值不一致/],
])('an installer with %s is refused and leaves no file', async (fault, message) => {
  await offer(fault);
  await button('下载安装包').click();
  await client.page.getByRole('alert').getByText(message).waitFor();
  expect(downloads()).toEqual([]);
  // Holds because these cases come first; later tests leave entries in this list.
  expect(client.user.opened()).toEqual([]);
});

test('an installer without a digest is left to the browser, and the client quits for it', async () => {
  await offer('noDigest');
  await button('下载安装包').click();
  await client.page.getByRole('status').getByText('已打开下载页面。').waitFor();
  expect(client.user.opened()).toEqual(['https://service.orvanta.test/downloads/orvanta-setup.exe']);
  expect(downloads()).toEqual([]);
  // The path is fixed before quitting. The directory vanishes with the process, which shows that
  // it ended.
  const host = `/proc/${client.pid}`;
  // The window may be gone before the click has been confirmed.
  await button('退出软件')
    .click()
    .catch(() => {});
  await expect.poll(() => existsSync(host)).toBe(false);
  // The following tests need a running client again.
  await client.start();
});

test('an installer that arrives once the update was put off is not started', async () => {
  await offer('good');
  // The browser download above has already left an entry, so the list is compared with its earlier
  // state.
  const opened = client.user.opened();
  // Both clicks happen in one turn of the page, so the download can't finish between them.
  await client.page.evaluate(() => {
    for (const name of ['下载安装包', '稍后再说'])
      [...document.querySelectorAll('button')]
        .find(({ textContent }) => textContent?.includes(name))
        ?.click();
  });
  await expect.poll(downloads).toHaveLength(1);
  // The file has arrived; the extra second gives an unwanted opening time to show itself.
  await client.page.waitForTimeout(1000);
  expect(client.user.opened()).toEqual(opened);
});

test('a forced update is offered although skipped, cannot be dismissed, and opens the verified installer', async () => {
  await offer('good');
  // Gives the forced offer a skip that it has to override.
  await button('跳过本次').click();
  await button('登录').waitFor();

  await offer('forced');
  await client.page.keyboard.press('Escape');
  await client.page.mouse.click(4, 4);
  expect(await button(/关闭更新提醒|稍后再说|跳过本次/).count()).toBe(0);
  // The sign-in form isn't reachable behind the dialog either.
  expect(await client.page.getByLabel('密码', { exact: true }).count()).toBe(0);
  await button('下载安装包').click();
  await expect.poll(() => client.user.opened().at(-1)).toMatch(/updates.*orvanta-setup\.exe$/);
  // The test before left an installer here, and there is still just one.
  expect(downloads()).toHaveLength(1);
  expect(await axeViolations()).toEqual([]);
});
