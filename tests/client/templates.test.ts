/*
 * Works through the template library as a user does, and checks the page against the requests that
 * reached the service. Each test gets a fresh client, signed in and on the library page, so
 * neither edits nor locks carry over. `changes` gives the order and outcome of the writes, which
 * shows what was kept locally after a failure and sent later. `switchAccount` signs out and in
 * again, also with the same account, and comes back to the library.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';

let client: TestClient;
const { button, inPage, openPage, order, requests, axeViolations, unreachableControls, screenshots } = drive(
  () => client,
);
const text = (words: string) => client.page.getByText(words, { exact: true });
const field = (label: string) => client.page.getByLabel(label, { exact: true });
/**
 * Each template has a `tbody` of its own, so the filter narrows the later button lookups to one
 * template.
 */
const row = (name: string) => inPage('tbody').filter({ hasText: name });
const names = () => inPage('tbody p[title]').allTextContents();
/**
 * Reads are left out and the order is kept, so a save that fails and then succeeds gives `PATCH
 * 503`, `PATCH 200`.
 */
const changes = async () =>
  (await requests('/client/templates'))
    .filter(({ method }) => method !== 'GET')
    .map(({ method, status }) => `${method} ${status}`);

async function switchAccount(username: string): Promise<void> {
  await button('设置菜单').click();
  await button('退出').click();
  await signInAgain(client, username);
  await openPage('模板库');
}

beforeEach(async () => {
  client = await launchClient();
  await signIn(client);
  await openPage('模板库');
});
afterEach(() => client.close());

test('templates are listed, edited and deleted, also while the service fails, and stay with their account', async () => {
  const [serum, cup] = ['护肤精华 · 清晨窗光', '随行杯 · 夏日海岸'];
  await button(/^主图模板/).click();
  await expect.poll(names).toEqual([serum, cup]);
  await row(serum).getByRole('button', { name: '查看模板内容与适用工作区' }).click();
  await text('主图方案4提示词').waitFor();
  await row(cup).getByRole('button', { name: '读取' }).click();
  // The button's confirmation is too short-lived to wait for under load.
  await expect
    .poll(() =>
      client.page.evaluate(() => localStorage.getItem('orvx.template.last.selection:account:actor-1001')),
    )
    .toContain(cup);
  await screenshots('library');
  expect([await axeViolations(), await unreachableControls()]).toEqual([[], []]);

  await row(cup).getByRole('button', { name: '编辑' }).click();
  await field('模板名称').fill('随行杯 · 冬日');
  // A click beside the dialog doesn't throw the edit away.
  await client.page.mouse.click(4, 4);
  // Fails one save. The dialog stays open with the edit, and the same button then sends it again.
  await order('httpStatus', { value: 503, match: { path: '/client/templates/' } });
  await button('保存修改').click();
  await text('修改只保存在本机，未能同步到云端').waitFor();
  await screenshots('edit');
  expect(await axeViolations()).toEqual([]);
  // The delay leaves time to type while the save is under way.
  await order('replyLate', { value: 3, match: { path: '/client/templates/' } });
  await button('保存修改').click();
  // This text is newer than what is being saved, so it must be neither lost nor reported as saved.
  // The third `PATCH` carries it, and the dialog closes after that.
  await field('提示词区域 1').fill('边等边写');
  await text('模板已保存；之后写的内容请再次保存').waitFor();
  await button('保存修改').click();
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
  // The edited template has moved ahead of the other.
  expect(await names()).toEqual(['随行杯 · 冬日', serum]);

  await order('httpStatus', { value: 503, match: { path: '/client/templates/' } });
  await row(serum).getByRole('button', { name: '删除' }).click();
  await button('确认删除').click();
  // The template leaves the list although the service refused to delete it.
  await expect.poll(names).toEqual(['随行杯 · 冬日']);
  await expect.poll(changes).toEqual(['PATCH 503', 'PATCH 200', 'PATCH 200', 'DELETE 503']);

  await switchAccount('other');
  // Waits for the other account's own list to arrive; counts read earlier could be zero merely
  // because nothing had loaded.
  await expect
    .poll(async () => (await requests('/client/templates')).at(-1))
    .toMatchObject({ account: 'other', status: 200 });
  // As a set, equal counts collapse into one, so this holds for any number of groups but fails
  // when there are none.
  expect(new Set(await inPage('nav small').allTextContents())).toEqual(new Set(['0 个']));
  await screenshots('empty');

  await switchAccount('main');
  // Signing in to the first account again sends the failed deletion once more. Nothing was written
  // during the other account's visit.
  await expect.poll(changes).toEqual(['PATCH 503', 'PATCH 200', 'PATCH 200', 'DELETE 503', 'DELETE 200']);
  await button(/^主图模板/).click();
  await expect.poll(names).toEqual(['随行杯 · 冬日']);
});

test('the library is locked again after each sign-in, and the login password resets the lock', async () => {
  const setPassword = async (password: string) => {
    await field('新的模板库密码').fill(password);
    await field('确认模板库密码').fill(password);
  };
  const unlock = async (password: string) => {
    await field('模板库密码').fill(password);
    // Enter submits, so this works without the name of a button.
    await field('模板库密码').press('Enter');
  };
  await button('设置密码锁').click();
  await setPassword('first-lock');
  await button('确认设置').click();
  await text('模板库密码锁已设置').waitFor();
  await button('立即锁定').click();
  await unlock('wrong-lock');
  await text('模板库密码错误').waitFor();
  // While locked, even the groups are absent from the page, not just covered.
  expect(await inPage('nav').count()).toBe(0);
  await screenshots('locked');
  expect(await axeViolations()).toEqual([]);
  await unlock('first-lock');
  await text('模板库已解锁').waitFor();
  await screenshots('unlocked');

  // The same account on purpose: the sign-in alone has to lock the library that was just unlocked.
  await switchAccount('main');
  await button('忘记密码').click();
  await field('登录密码').fill('not-the-password');
  await setPassword('second-lock');
  await button('验证并重置').click();
  await inPage('[role=alert] p').waitFor();
  await screenshots('recover');
  // Only the login password is typed again; the two new-password fields have kept their text
  // through the refusal.
  await field('登录密码').fill(client.service.login.password);
  await button('验证并重置').click();
  await text('模板库密码已重置').waitFor();
  // The array has to match in length too: the one sign-out is that of `switchAccount`, and the
  // wrong password caused none.
  expect(await requests('/account/logout')).toMatchObject([{ status: 200 }]);

  // Locking once more proves that the new password is the one in force.
  await button('立即锁定').click();
  await unlock('second-lock');
  await row('新品海报').waitFor();
});
