/*
 * Checks the sign-in form of a running client: what it fills in after a restart, what it says when
 * the browser fails to open, and that a late answer is ignored. One client and one keyring serve
 * the tests in order, so each test begins on the screen that the previous one left. `shownLogin`
 * reads the form as one object, which is compared with `practiceLogin` wherever nothing may be
 * remembered.
 */
import './ownDisplay';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startKeyring } from '../shell/startKeyring';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { enterLogin, signIn } from './signIn';

let client: TestClient;
let keyring: Awaited<ReturnType<typeof startKeyring>>;
const { button, order, requests } = drive(() => client);
// The keyring starts first, because its bus address has to be in the client's environment at
// launch.
beforeAll(async () => {
  keyring = await startKeyring();
  const { DBUS_SESSION_BUS_ADDRESS } = keyring.environment;
  client = await launchClient({ environment: { DBUS_SESSION_BUS_ADDRESS } });
});
// A failed setup can leave either variable unset, hence the optional calls. The client closes
// before the keyring it was given.
afterAll(async () => {
  await client?.close();
  keyring?.stop();
});

const field = (label: string) => client.page.getByLabel(label, { exact: true });
const shownLogin = async () => ({
  username: await field('账号').inputValue(),
  password: await field('密码').inputValue(),
  remembered: await field('记住密码').isChecked(),
});
/** What the form shows when nothing is remembered. */
const practiceLogin = () => ({ ...client.service.login, remembered: false });

/**
 * `check` leaves a ticked box as it is. The heading shows that sign-in is complete, so a restart
 * that follows doesn't cut it short.
 */
async function signInRemembered(username: string): Promise<void> {
  await field('记住密码').check();
  await enterLogin(client, username);
  await client.page.getByRole('heading', { name: '常用功能' }).waitFor();
}

test('a login is remembered across restarts until the box is unticked', async () => {
  await signIn(client);
  await client.restart();
  expect(await shownLogin()).toEqual(practiceLogin());

  // The spaces are part of the test: the form later shows `other` without them.
  await signInRemembered(' other ');
  await client.restart();
  const { password } = client.service.login;
  await expect.poll(shownLogin).toEqual({ username: 'other', password, remembered: true });
  expect((await requests('/account/login')).at(-1)).toMatchObject({ status: 200 });

  // Unticking must be enough by itself; no sign-in follows before the restart.
  await field('记住密码').uncheck();
  await client.restart();
  expect(await shownLogin()).toEqual(practiceLogin());
});

test.each([
  ['注册账号', '打开网页注册'],
  ['忘记密码', '打开网页找回密码'],
])('%s says so when the browser does not open, and leads back to what was typed', async (link, open) => {
  const browser = join(client.user.programs, 'xdg-open');
  // Removed first, because `writeFileSync` applies `mode` only to a file that it creates.
  rmSync(browser);
  writeFileSync(browser, '#!/bin/sh\nexit 3\n', { mode: 0o755 });
  await field('账号').fill('qinghe_studio');
  await button(link).click();
  await button(open).click();
  await client.page.getByRole('alert').getByText('账号网页暂时无法打开，请检查网络后重试').waitFor();
  await button('返回登录').click();
  expect(await field('账号').inputValue()).toBe('qinghe_studio');
});

test('an answer that comes once the user has left the form signs nobody in', async () => {
  await order('replyLate', { value: 1, match: { path: '/account/login' } });
  await enterLogin(client);
  await button('忘记密码').click();
  // The two seconds below count only once the service has answered; before that, a missing
  // workbench would prove nothing.
  await expect.poll(async () => (await requests('/account/login')).at(-1)?.outcome).toBe('answered');
  const workbench = client.page.getByRole('heading', { name: '常用功能' });
  // The wait has to fail, and by its timeout: another error, such as a closed page, doesn't match.
  await expect(workbench.waitFor({ timeout: 2000 })).rejects.toThrow('Timeout');
  await button('返回登录').click();
});

test('a password changed in the browser is asked for again', async () => {
  await signInRemembered('other');
  await client.quit();
  await client.start(['orvx://account/password-success?scene=change_password']);
  await client.page.getByRole('status').getByText('密码已修改，请重新登录').waitFor();
  // Started again without the link, the form shows that the login was really forgotten.
  await client.restart();
  expect(await shownLogin()).toEqual(practiceLogin());
});
