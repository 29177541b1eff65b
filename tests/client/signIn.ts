import type { TestClient } from './launchClient';

/** Signs in for the first time, and keeps results in the user's pictures. */
export async function signIn(client: TestClient, username?: string): Promise<void> {
  client.user.willChoose(`${client.home}/Pictures`);
  await enterLogin(client, username);
  await client.page.getByRole('button', { name: '选择保存路径' }).click();
  await client.page.getByRole('heading', { name: '常用功能' }).waitFor();
}

/** After a restart: the folder is known. */
export async function signInAgain(client: TestClient, username?: string): Promise<void> {
  await enterLogin(client, username);
  await client.page.getByRole('heading', { name: '常用功能' }).waitFor();
}

export async function enterLogin(
  { page, service }: TestClient,
  username = service.login.username,
): Promise<void> {
  await page.getByLabel('账号', { exact: true }).fill(username);
  await page.getByLabel('密码', { exact: true }).fill(service.login.password);
  await page.getByRole('button', { name: '登录', exact: true }).click();
}
