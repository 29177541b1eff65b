import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TestUser } from '../client/TestUser';
import { hands, visibleWindows } from './hands';
import { launchShell, origin, type TestShell } from './launchShell';

let root: string;
let user: TestUser;
let shell: TestShell;
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'shell-user-'));
  user = new TestUser(root);
  shell = await launchShell({
    shell: { editLabels: { cut: '剪切', copy: '复制', paste: '粘贴', selectAll: '全选' } },
    environment: { PATH: `${user.programs}:${process.env.PATH}` },
  });
  hands.turnTo('测试 Title');
});
afterEach(async () => {
  await shell.close();
  rmSync(root, { recursive: true });
});

const addresses = () =>
  shell.page
    .context()
    .pages()
    .map((page) => page.url());

test('keys, mouse and files do nothing that only a browser would do', async () => {
  await shell.page.evaluate(() => {
    const seen = { printed: 0, keys: [] as string[] };
    Object.assign(globalThis, { seen });
    addEventListener('beforeprint', () => {
      seen.printed += 1;
    });
    document.body.addEventListener('keydown', ({ key }) => seen.keys.push(key));
  });
  const before = visibleWindows();
  hands.press(
    ...['F1', 'F5', 'F11', 'F12', 'ctrl+r', 'ctrl+shift+r', 'ctrl+p', 'ctrl+n', 'ctrl+t', 'ctrl+o', 'ctrl+s'],
    ...['ctrl+u', 'ctrl+f', 'ctrl+shift+i', 'ctrl+shift+Delete', 'shift+Escape', 'alt+Left', 'XF86Back'],
  );
  hands.zoomWithWheel([900, 600]);
  hands.click([900, 600], 3);
  hands.click([900, 600], 8);
  await wait(700);
  expect(await shell.page.evaluate(() => (globalThis as unknown as { seen: unknown }).seen)).toMatchObject({
    printed: 0,
    keys: expect.arrayContaining(['F5', 'p', 'n', 'f']),
  });
  expect(await shell.page.evaluate(() => devicePixelRatio)).toBe(1);
  expect(visibleWindows()).toEqual(before);
  expect(addresses()).toEqual([origin]);
});

test('a page of the browser itself is closed, whatever has opened it', async () => {
  const protocol = await shell.browser.newBrowserCDPSession();
  const { targetId } = await protocol.send('Target.createTarget', {
    url: 'chrome://settings/clearBrowserData',
  });
  const open = async () =>
    (await protocol.send('Target.getTargets')).targetInfos.map((info) => info.targetId);
  await expect.poll(open).not.toContain(targetId);
  expect(addresses()).toEqual([origin]);
});

test('a file that is dropped beside every drop zone does not take the place of the page', async () => {
  const file = join(root, 'dropped.html');
  writeFileSync(file, 'dropped');
  await shell.page.evaluate(() => {
    const zone = document.createElement('div');
    Object.assign(zone.style, { height: '100px', background: '#ddd' });
    zone.addEventListener('dragover', (event) => event.preventDefault());
    zone.addEventListener('drop', (event) => {
      event.preventDefault();
      zone.textContent = event.dataTransfer?.files[0]?.name ?? '';
    });
    document.body.append(zone);
    // Asked last, it knows whether the browser may still do what it does with files.
    const beside = new Set<string>();
    Object.assign(globalThis, { beside });
    const note = ({ type, target, defaultPrevented, dataTransfer }: DragEvent) => {
      if (target !== zone) beside.add(`${type} ${defaultPrevented} ${dataTransfer?.dropEffect}`);
    };
    addEventListener('dragover', note);
    addEventListener('drop', note);
  });
  const protocol = await shell.page.context().newCDPSession(shell.page);
  const drop = async (x: number, y: number) => {
    const data = { items: [], files: [file], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await protocol.send('Input.dispatchDragEvent', { type, x, y, data });
    }
  };
  await drop(300, 400);
  await drop(300, 100);
  await expect.poll(() => shell.page.evaluate(() => document.body.textContent)).toContain('dropped.html');
  const beside = await shell.page.evaluate(() => [
    ...(globalThis as unknown as { beside: Set<string> }).beside,
  ]);
  expect(beside).toEqual(['dragover true none']);
  expect(addresses()).toEqual([origin]);
});

test('selected text can be dragged to another place in its field', async () => {
  await shell.page.evaluate(() => {
    document.body.innerHTML = '<textarea style="width: 400px">cup red </textarea>';
  });
  const field = shell.page.locator('textarea');
  await field.dblclick({ position: { x: 12, y: 10 } });
  const { x, y } = (await field.boundingBox()) ?? { x: 0, y: 0 };
  const { mouse } = shell.page;
  await mouse.move(x + 12, y + 10);
  await mouse.down();
  await mouse.move(x + 300, y + 10, { steps: 5 });
  await mouse.up();
  await expect.poll(() => field.inputValue()).toMatch(/^ ?red cup/);
});

test('the web opens in the user’s browser, a result in a window of its own', async () => {
  await shell.page.evaluate(() => {
    document.body.innerHTML =
      '<a href="https://example.com/help?a=1&b">help</a><br><a id="own" href="#part">own</a>';
    open('https://example.com/pay', '_blank', 'noopener');
  });
  await shell.page.click('a');
  await shell.page.click('#own', { modifiers: ['Control'] });
  await expect
    .poll(() => user.opened())
    .toEqual(['https://example.com/pay', 'https://example.com/help?a=1&b']);
  expect(addresses()).toEqual([origin]);

  const file = join(root, 'result.svg');
  writeFileSync(file, '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>');
  for (const address of ['blob', `local://${encodeURIComponent(file)}`]) {
    const opened = shell.page.context().waitForEvent('page');
    await shell.page.evaluate((address) => {
      const made = () =>
        URL.createObjectURL(
          new Blob(['<svg xmlns="http://www.w3.org/2000/svg"/>'], { type: 'image/svg+xml' }),
        );
      open(address === 'blob' ? made() : address, '_blank', 'noopener,noreferrer');
    }, address);
    const viewer = await opened;
    await viewer.waitForFunction(() => document.documentElement.localName === 'svg');
    const before = visibleWindows();
    hands.press('ctrl+shift+i', 'shift+Escape', 'Menu');
    await wait(500);
    expect(visibleWindows()).toEqual(before);
    await viewer.close();
  }
});

test('a menu of the host is shown at the pointer, and runs what was picked', async () => {
  hands.click([900, 600], 3);
  const show = () =>
    shell.run(async ({ desktop, window, kept }) => {
      kept.picked = [];
      const entry = (label: string, enabled = true) => ({
        label,
        enabled,
        run: () => (kept.picked as string[]).push(label),
      });
      await desktop.menus.showContextMenu([entry('打开', false), entry('保存'), entry('复制')], window);
    });
  const picked = () => shell.run(({ kept }) => kept.picked);
  await show();
  // The first entry can't be chosen.
  hands.click([920, 618]);
  hands.click([920, 648]);
  await expect.poll(picked).toEqual(['保存']);
  await show();
  hands.press('Down', 'Down', 'Return');
  await expect.poll(picked).toEqual(['复制']);
  await show();
  hands.press('Escape', 'Return');
  await wait(100);
  expect(await picked()).toEqual([]);
});

test('a text field has a menu of its own', async () => {
  await shell.page.evaluate(() => {
    document.body.innerHTML =
      '<input style="position: fixed; top: 100px; left: 100px; width: 300px" value="原文">';
  });
  const { x, y } = await shell.run(({ window }) => window.bounds());
  const field: [number, number] = [x + 150, y + 110];
  const choose = (row: number) => {
    hands.click(field, 3);
    hands.press(...Array<string>(row).fill('Down'), 'Return');
  };
  hands.click(field);
  choose(4);
  choose(1);
  const value = () => shell.page.inputValue('input');
  await expect.poll(value).toBe('');
  choose(3);
  choose(3);
  await expect.poll(value).toBe('原文原文');
});

test('a key of the program works wherever the page has its focus', async () => {
  await shell.run(async ({ desktop, window, kept }) => {
    kept.pressed = 0;
    const run = () => {
      kept.pressed = (kept.pressed as number) + 1;
    };
    desktop.menus.addApplicationEntry({ label: '插件', accelerator: 'CommandOrControl+Shift+E', run });
    const size = { width: 500, height: 400, minWidth: 300, minHeight: 300 };
    const second = await desktop.windows.create({ title: 'With a key', ...size, frameless: true });
    await second.page.load('http://shell.localhost/');
    await window.minimize();
  });
  hands.turnTo('With a key');
  hands.press('ctrl+e', 'ctrl+shift+e');
  await expect.poll(() => shell.run(({ kept }) => kept.pressed)).toBe(1);
});
