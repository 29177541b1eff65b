import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { launchClient, type TestClient } from './launchClient';

let client: TestClient;
beforeEach(async () => {
  client = await launchClient();
});
afterEach(() => client.close());

test('the window opens with the page, `orvanta` and its label', async () => {
  const { clientEditionLabel, platform, practiceLogin } = await client.page.evaluate(() => ({ ...orvanta }));
  expect({ clientEditionLabel, platform, practiceLogin }).toEqual({
    clientEditionLabel: '开发版',
    platform: 'linux',
    practiceLogin: client.service.login,
  });
  expect(client.page.url()).toBe('http://orvanta.localhost/');
  await expect.poll(windowTitles).toContain('Orvanta开发版 2.2.037');
});

test('a release has its own title and folder, and neither test door nor practice service', async () => {
  client.spawnHost([], 'release');
  await expect.poll(windowTitles).toContain('Orvanta正式版 2.2.037');
  const folder = join(client.home, '../config/Orvanta');
  const browser = processesOf(client)
    .map((pid) => readFileSync(`/proc/${pid}/cmdline`, 'utf8'))
    .find((commandLine) => commandLine.includes(`--user-data-dir=${folder}/`));
  expect(browser).toContain('orvanta.localhost');
  expect(browser).not.toMatch(/remote-debugging-port|service\.orvanta\.test/);
});

test('the window takes both of its sizes', async () => {
  const size = () => client.page.evaluate(() => [outerWidth, outerHeight]);
  await client.page.evaluate(() => orvanta.setWindowMode('workspace'));
  await expect.poll(size).toEqual([1440, 900]);
  await client.page.evaluate(() => orvanta.toggleMaximizeWindow());
  await expect.poll(size).toEqual([1920, 1080]);
  await client.page.evaluate(() => orvanta.toggleMaximizeWindow());
  await expect.poll(size).toEqual([1440, 900]);
  await client.page.evaluate(() => orvanta.setWindowMode('elsewhere' as 'auth'));
  await client.page.evaluate(() => orvanta.setWindowMode('auth'));
  await expect.poll(size).toEqual([600, 740]);
});

test('a second start ends by itself and leaves the first alone', async () => {
  const second = client.spawnHost(['orvx://navigate?page=home']);
  const [code] = await once(second, 'exit');
  expect(code).toBe(0);
  expect(await client.page.evaluate(() => orvanta.clientEditionLabel)).toBe('开发版');
});

test('a link that starts the client reaches its page', async () => {
  const link = 'orvx://account/register-success?phone=13800138000';
  const started = await launchClient({ service: client.service, commandLine: [link] });
  try {
    await started.page.getByText('注册成功，请登录').waitFor({ timeout: 10_000 });
  } finally {
    await started.close();
  }
});

test('the page’s own buttons size the window, and closing it ends every process', async () => {
  const button = (name: string) => client.page.getByRole('button', { name, exact: true });
  const [title = ''] = windows().map((window) => window.title);
  client.user.willChoose(client.home);
  await button('登录').click();
  await button('选择保存路径').click();

  await button('最大化').click();
  await expect.poll(() => client.page.evaluate(() => outerWidth)).toBe(1920);
  await button('最小化').click();
  await expect.poll(() => windows().find((window) => window.title === title)?.minimised).toBe(true);
  expect(processesOf(client).length).toBeGreaterThan(1);
  await button('关闭').click();
  await expect.poll(() => processesOf(client)).toEqual([]);
});

test('a frame inside the page is never trusted', async () => {
  const answers = await client.page.evaluate(async () => {
    const frame = document.createElement('iframe');
    frame.src = location.href;
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    const inner = (frame.contentWindow as unknown as { orvanta: typeof orvanta }).orvanta;
    return {
      session: await inner.platformAccountSession.clear(),
      ownSession: await orvanta.platformAccountSession.clear(),
      quit: await inner.quitAppForUpdate().catch((error: Error) => error.message),
    };
  });
  expect(answers).toEqual({
    session: { ok: false, code: 'UNTRUSTED_SENDER' },
    ownSession: { ok: true },
    quit: 'UNTRUSTED_SENDER',
  });
  // The client goes on; its own page may end it.
  const ended = waitForEnd(client);
  await client.page.evaluate(() => void orvanta.quitAppForUpdate()).catch(() => {});
  await ended;
});

test('a path opens with the system, and a channel of later work says so', async () => {
  const folder = join(client.home, 'Pictures');
  const answers = await client.page.evaluate(async (path) => {
    const message = (error: Error) => error.message;
    return [
      await orvanta.openPath(` ${path} `),
      await orvanta.openPath('  ').catch(message),
      await orvanta.poseInspect({}).catch(message),
    ];
  }, folder);
  expect(answers).toEqual([undefined, 'invalid local path', '此功能尚未开放，敬请期待']);
  expect(client.user.opened()).toEqual([folder]);
});

/** As the window manager knows them. */
function windows(): { title: string; minimised: boolean }[] {
  // It prints Chinese only where the locale knows it.
  const env = { ...process.env, LC_ALL: 'C.UTF-8' };
  const ask = (...options: string[]) => execFileSync('xprop', options, { encoding: 'utf8', env });
  const ids = ask('-root', '_NET_CLIENT_LIST').match(/0x[0-9a-f]+/g) ?? [];
  return ids.map((id) => {
    const properties = ask('-id', id, '_NET_WM_NAME', 'WM_STATE');
    return { title: /"(.*)"/.exec(properties)?.[1] ?? '', minimised: properties.includes('Iconic') };
  });
}

const windowTitles = () => windows().map(({ title }) => title);

const waitForEnd = ({ pid }: TestClient) =>
  expect.poll(() => readdirSync('/proc').includes(String(pid)), { timeout: 10_000 }).toBe(false);

/** Every process that was started with the client's own home. */
const processesOf = ({ home }: TestClient) =>
  readdirSync('/proc').filter((pid) => {
    try {
      return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`HOME=${home}`);
    } catch {
      return false;
    }
  });
