/*
 * Takes one external agent connection from its creation to its revocation. The page creates it and
 * shares a folder, the practice service then orders local runs for it, and the client carries them
 * out on this computer. Results are read from the shared folder, and the page, its storage and the
 * client's data folder are searched for the connection's secret. The keyring has to run before the
 * client, which gets its bus address at launch, and stops after it.
 */
import './ownDisplay';
import { copyFileSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { startKeyring } from '../shell/startKeyring';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';

let client: TestClient;
let keyring: Awaited<ReturnType<typeof startKeyring>>;
const { button, inPage, axeViolations, unreachableControls, screenshots } = drive(() => client);

beforeAll(async () => {
  keyring = await startKeyring();
  const { DBUS_SESSION_BUS_ADDRESS } = keyring.environment;
  client = await launchClient({ environment: { DBUS_SESSION_BUS_ADDRESS } });
  // The host checks the login again, and registers this computer again.
  for (const path of ['/account/me', '/client/agent-access/devices'])
    await client.control('POST', '/scenarios', { name: 'requestLost', match: { path } });
  await signIn(client);
});
afterAll(async () => {
  await client?.close();
  keyring?.stop();
});

test('a connection is created, writes into its folder, and is revoked', async () => {
  const { page } = client;
  const folder = join(client.home, '秋装上新');
  mkdirSync(folder, { recursive: true });
  await button('设置菜单').click();
  await button('外部 Agent').click();
  // These two features are the ones used by the runs below, an export and an upload.
  for (const name of [/^一键商品素材包/, /^资产库/]) await inPage().getByRole('checkbox', { name }).check();
  await inPage().getByLabel('连接名称').fill('秋装助手');
  // The host shares no folders before it has checked the login.
  const isChecked = () =>
    orvanta.externalAgent.directories().then(
      () => true,
      () => false,
    );
  await expect.poll(() => page.evaluate(isChecked)).toBe(true);
  // The answer has to be ready before the click, because a dialog that finds none is cancelled.
  client.user.willChoose(folder);
  await button('选择目录').click();
  await inPage().getByRole('checkbox', { name: '秋装上新', checked: true }).waitFor();
  await button('创建连接').click();
  await button('复制连接配置').click();
  await button('已复制').waitFor();

  // Pasting into a text field reveals what the button put on the clipboard. The field is emptied
  // again before the page and its storage are searched for the secret.
  await inPage().getByLabel('连接名称').press('Control+V');
  await expect.poll(() => inPage().getByLabel('连接名称').inputValue()).toContain('mcpServers');
  await inPage().getByLabel('连接名称').fill('');
  expect(await page.content()).not.toContain('agent_secret_');
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('agent_secret_');
  await screenshots('agent-access');
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);

  const [grant] = await page.evaluate(() => orvanta.externalAgent.directories());
  // Orders a run and waits until the service has its result. `claims: 1` shows that the client
  // took the run once. The folder is named by the id of its grant, not by its path.
  async function run(feature_key: string, operation: string, input: object): Promise<string> {
    const order = { username: 'main', feature_key, operation, input: { directory_id: grant?.id, ...input } };
    const { id } = (await client.control('POST', '/agent-access/local-runs', order)) as { id: string };
    await expect
      .poll(() => client.control('GET', `/agent-access/local-runs/${id}`))
      .toMatchObject({ claims: 1, completion: { status: 'completed' } });
    return id;
  }
  const files = [{ relative_path: '标题.txt', content: '秋装' }];
  const id = await run('product_package', 'export', { files });
  // An export gets a subfolder named after its run, so the id is needed to find the file.
  expect(readFileSync(join(folder, `agent-${id}`, '标题.txt'), 'utf8')).toBe('秋装');

  // An upload reads from the shared folder, so the picture has to be there before the run is
  // ordered.
  copyFileSync(join(projectRoot, 'pages/public/showcase/v6/oral.png'), join(folder, 'photo.png'));
  await run('asset_library', 'upload', { relative_path: 'photo.png', kind: 'product' });

  // Looks at the files directly in the data folder, not in its subfolders. They are searched as
  // raw bytes, which also finds the text inside a binary file.
  const hostFiles = readdirSync(client.userData, { withFileTypes: true }).filter((entry) => entry.isFile());
  expect(
    hostFiles.filter(({ name }) => readFileSync(join(client.userData, name)).includes('agent_secret_')),
  ).toEqual([]);

  await button('撤销授权').click();
  await button('确认撤销').click();
  await inPage().getByText('已撤销').waitFor();
  expect(await button('关闭连接配置').count()).toBe(0);
});
