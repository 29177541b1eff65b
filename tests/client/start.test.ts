import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { releaseVersion } from '../../package.json';
import { packageClient } from '../../scripts/package.mjs';
import { drive } from './drive';
import { dist, launchClient, type TestClient } from './launchClient';

let client: TestClient;
const { button } = drive(() => client);
// The link is on the command line of the very first start; the first test waits for the message it
// brings.
beforeAll(async () => {
  client = await launchClient({ commandLine: ['orvx://account/register-success?phone=13800138000'] });
});
afterAll(() => client?.close());

test('the window opens with the page, `orvanta` and its label, and brings the link that started it', async () => {
  const { clientEditionLabel, platform, practiceLogin } = await client.page.evaluate(() => ({ ...orvanta }));
  expect({ clientEditionLabel, platform, practiceLogin }).toEqual({
    clientEditionLabel: '开发版',
    platform: 'linux',
    practiceLogin: client.service.login,
  });
  expect(client.page.url()).toBe('http://orvanta.localhost/');
  // Polled, because the window manager can learn of the title later than the page is ready.
  await expect.poll(windows).toEqual([{ title: `Orvanta开发版 ${releaseVersion}`, minimised: false }]);
  await client.page.getByText('注册成功，请登录').waitFor();
});

test('the window takes both of its sizes', async () => {
  const size = () => client.page.evaluate(() => [outerWidth, outerHeight]);
  await client.page.evaluate(() => orvanta.setWindowMode('workspace'));
  await expect.poll(size).toEqual([1440, 900]);
  // The cast lets an unknown mode past the type check. The workspace size has to stay.
  await client.page.evaluate(() => orvanta.setWindowMode('elsewhere' as 'auth'));
  expect(await size()).toEqual([1440, 900]);
  await client.page.evaluate(() => orvanta.setWindowMode('auth'));
  await expect.poll(size).toEqual([600, 740]);
});

test('a path opens with the system, and a guarded channel refuses before sign-in', async () => {
  const folder = join(client.home, 'Pictures');
  const answers = await client.page.evaluate(async (path) => {
    // Errors become plain messages, since one rejected call would otherwise reject the whole
    // evaluation and lose the other answers.
    const message = (error: Error) => error.message;
    return [
      await orvanta.openPath(` ${path} `),
      await orvanta.openPath('  ').catch(message),
      await orvanta.openPath(`${path}/gone`).catch(message),
      await orvanta.poseInspect({ bytes: new Uint8Array(1) }).catch(message),
    ];
  }, folder);
  const gone = expect.stringContaining('ENOENT');
  expect(answers).toEqual([undefined, 'invalid local path', gone, 'SESSION_STALE']);
  // Of the four calls only the first reaches the system, with the spaces around its path removed.
  expect(client.user.opened()).toEqual([folder]);
});

test('a second start ends by itself and leaves the first alone', async () => {
  const second = client.spawnHost(['orvx://navigate?page=home']);
  // The listener is attached in the same turn as the spawn, so even a very quick exit is caught.
  const [code] = await once(second, 'exit');
  expect(code).toBe(0);
  expect(windows()).toHaveLength(1);
});

test('a start right after the window was closed opens the next one', async () => {
  // Not awaited: the next start is meant to overlap with the end of this one. The page disappears
  // with its window, so a broken evaluation is expected and swallowed.
  client.page.evaluate(() => void orvanta.closeWindow()).catch(() => {});
  await client.start();
  await expect.poll(windows).toHaveLength(1);
});

test('a frame inside the page is never trusted; the page itself may end the client', async () => {
  const answers = await client.page.evaluate(async () => {
    const frame = document.createElement('iframe');
    // The page's own address makes the frame same-origin, so the page can reach the frame's
    // `orvanta` and call it as the frame.
    frame.src = location.href;
    document.body.append(frame);
    // The frame loads over the network stack and fires `load` in a later task, so a listener added
    // after `append` is in time.
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    const inner = (frame.contentWindow as unknown as { orvanta: typeof orvanta }).orvanta;
    // The refusal comes in two shapes: the session call resolves with a code, while the quit call
    // rejects and is turned into its message.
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
  // Shows that the refused call ended nothing, before the page's own call does.
  expect(processesOf(client).length).toBeGreaterThan(1);
  // The page can go before the call returns, so its error says nothing; the empty process list
  // decides.
  await client.page.evaluate(() => orvanta.quitAppForUpdate()).catch(() => {});
  await expect.poll(() => processesOf(client)).toEqual([]);
});

test('the page’s own buttons size the window, and closing it ends every process', async () => {
  // The test before ended the client.
  await client.start();
  // The folder dialog's answer has to lie ready before the button opens it.
  client.user.willChoose(client.home);
  await button('登录').click();
  await button('选择保存路径').click();

  await button('最大化').click();
  await expect.poll(() => client.page.evaluate(() => outerWidth)).toBe(1920);
  await button('最小化').click();
  await expect.poll(() => windows().map(({ minimised }) => minimised)).toEqual([true]);
  // A minimised window keeps its processes; only closing ends them.
  expect(processesOf(client).length).toBeGreaterThan(1);
  await button('关闭').click();
  await expect.poll(() => processesOf(client)).toEqual([]);
});

test('without a service address the sign-in screen says that none is set', async () => {
  // A second client beside the shared one, using the same service. `afterAll` doesn't know it, so
  // the test closes it.
  const lost = await launchClient({ service: client.service, environment: { ORVX_DEV_SERVICE: '' } });
  await lost.page.getByRole('alert').getByText('未设置服务地址').waitFor();
  await lost.close();
});

test('a release tells why it can’t start; it has all that it needs, its own title and folder, and no test door', async () => {
  // The checks below expect exactly one window, the release's, so the shared client has to be
  // gone.
  await client.quit();
  // Far from the project, whose packages would be found otherwise.
  const launcher = packageClient(join(client.root, 'Orvanta'), dist);
  const folder = join(client.root, 'config/Orvanta');
  const journal = join(folder, 'page-storage.journal');
  mkdirSync(folder);
  // The link leads into a folder that doesn't exist, so the journal can be neither read nor
  // created through it, whatever the user's rights.
  symlinkSync(join(folder, 'removed/file'), journal);
  await once(client.spawnHost([], [launcher]), 'exit');
  // Without a dialog the list is empty, and the expectation fails instead of a property access.
  const report = client.user.dialogs().at(-1) ?? [];
  expect(report).toContain('--title=Orvanta 无法启动');
  expect(report.join()).toContain(journal);

  // Clears the broken link too, so that the following starts meet a fresh folder.
  rmSync(folder, { recursive: true });
  // A browser that ends at once, without a complaint.
  const host = join(client.root, 'Orvanta/host/main.js');
  const code = readFileSync(host, 'utf8');
  // The packaged host is edited as text to start `/bin/true`, which exits with 0 at once. `code`
  // keeps the content that is written back afterwards.
  writeFileSync(host, code.replaceAll('/usr/lib/chromium/chromium', '/bin/true'));
  await once(client.spawnHost([], [launcher]), 'exit');
  expect(client.user.dialogs().at(-1)?.join()).toContain('浏览器没有打开窗口就退出了');
  writeFileSync(host, code);

  client.spawnHost([], [launcher]);
  await expect.poll(() => windows().map(({ title }) => title)).toEqual([`Orvanta正式版 ${releaseVersion}`]);
  // Some processes of a start end right away; `ps` passes over them.
  const running = execFileSync('ps', ['-o', 'args=', '-p', processesOf(client).join()], { encoding: 'utf8' });
  // Finds the browser by its profile, which must lie beneath the release's own folder. No match
  // gives `undefined` and fails below.
  const browser = running.split('\n').find((line) => line.includes(`--user-data-dir=${folder}/`));
  expect(browser).toContain('orvanta.localhost');
  expect(browser).not.toMatch(/remote-debugging-port|service\.orvanta\.test/);
});

/** As the window manager knows them. */
function windows(): { title: string; minimised: boolean }[] {
  // It prints Chinese only where the locale knows it.
  const env = { ...process.env, LC_ALL: 'C.UTF-8' };
  const ask = (...options: string[]) => execFileSync('xprop', options, { encoding: 'utf8', env });
  // The root window lists its windows as hexadecimal ids. With none open there is no match, hence
  // the empty list.
  const ids = ask('-root', '_NET_CLIENT_LIST').match(/0x[0-9a-f]+/g) ?? [];
  return ids.map((id) => {
    const properties = ask('-id', id, '_NET_WM_NAME', 'WM_STATE');
    // The greedy pattern runs to the last quotation mark of the line, so marks inside a title are
    // kept. `Iconic` is the state that `xprop` prints for a minimised window.
    return { title: /"(.*)"/.exec(properties)?.[1] ?? '', minimised: properties.includes('Iconic') };
  });
}

/** Every process that was started with the client's own home. */
const processesOf = ({ home }: TestClient) =>
  readdirSync('/proc').filter((pid) => {
    // Some names in `/proc` aren't processes, some processes end between listing and reading, and
    // others may not be read. Each of these throws and counts as no match.
    try {
      // Entries are separated by NUL and compared whole, so a home of `/tmp/a` doesn't match
      // `HOME=/tmp/ab`.
      return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(`HOME=${home}`);
    } catch {
      return false;
    }
  });
