/*
 * Drives a real window with mouse and keyboard and compares its place and size with what the host
 * and the page report. The numbers assume a screen of 1920 by 1080 and a window of 700 by 500,
 * which starts in the middle; as each test opens a new shell, they can rely on that start. Changes
 * of the window arrive with a delay, so most results are polled. The last test opens a second
 * window beside the first.
 */
import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hands, windowProperty } from './hands';
import { launchShell, type TestShell } from './launchShell';

let shell: TestShell;
beforeEach(async () => {
  shell = await launchShell({ window: { title: '桌面 Shell' } });
});
afterEach(() => shell.close());

const bounds = () => shell.run(({ window }) => window.bounds());
const insideSize = () => shell.page.evaluate(() => [innerWidth, innerHeight]);

test('the window opens in its size, in the middle, without a frame and with the program’s title', async () => {
  // In the middle means (1920 - 700) / 2 = 610 and (1080 - 500) / 2 = 290.
  expect(await bounds()).toEqual({ x: 610, y: 290, width: 700, height: 500 });
  expect(await insideSize()).toEqual([700, 500]);
  expect(windowProperty('桌面 Shell', '_NET_FRAME_EXTENTS')).toMatch(/= 0, 0, 0, 0$/);
  expect(await shell.run(({ window }) => window.frameless)).toBe(true);
  await shell.page.evaluate(() => {
    document.title = 'Something else';
  });
  await expect.poll(() => shell.page.title()).toBe('桌面 Shell');
});

test('the window is maximised, minimised and given back its size', async () => {
  await shell.run(({ window }) => window.maximize());
  await expect.poll(insideSize).toEqual([1920, 1080]);
  expect(await shell.run(({ window }) => window.isMaximized())).toBe(true);
  // Sent while the window is maximised. The restored width below must still be 700, not 800.
  await shell.run(({ window }) => window.setBounds({ width: 800 }));
  await shell.run(({ window }) => window.restore());
  await expect.poll(insideSize).toEqual([700, 500]);

  await shell.run(({ window }) => window.minimize());
  await expect.poll(() => windowProperty('桌面 Shell', 'WM_STATE').includes('Iconic')).toBe(true);
  expect(await shell.run(({ window }) => window.isMinimized())).toBe(true);
  await shell.run(async ({ window }) => {
    await window.restore();
    await window.focus();
  });
  await expect.poll(() => shell.page.evaluate(() => document.visibilityState)).toBe('visible');
});

test('the title bar moves the window, its buttons do not, and the edges size it down to the minimum', async () => {
  // Grips the window ten pixels below its top and moves 200 left and 100 up: 610 becomes 410, and
  // 290 becomes 190.
  hands.drag([900, 300], [700, 200]);
  await expect.poll(bounds).toEqual({ x: 410, y: 190, width: 700, height: 500 });
  const button = await shell.page.evaluate(() => {
    const { x, y } = document.querySelector('button')?.getBoundingClientRect() ?? { x: 0, y: 0 };
    // The button's place in the page plus the window's place on the screen, five pixels inside the
    // button.
    return [screenX + x + 5, screenY + y + 5] as [number, number];
  });
  hands.drag(button, [button[0] + 100, button[1] + 100]);
  // There is no change to poll for, so a wrong move gets 100 ms to happen.
  await wait(100);
  expect(await bounds()).toMatchObject({ x: 410, y: 190 });

  // Grips one pixel inside the left edge at 410. Pulling it 100 to the left widens the window to
  // 800 and puts its edge at 310.
  hands.drag([411, 400], [311, 400]);
  await expect.poll(bounds).toEqual({ x: 310, y: 190, width: 800, height: 500 });
  // The right edge stays when the left one is pushed against the smallest size.
  hands.drag([311, 400], [1000, 400]);
  // The right edge is at 310 + 800 = 1110. With the smallest width of 400, the left edge stops at
  // 710, although the mouse goes on to 1000.
  await expect.poll(bounds).toEqual({ x: 710, y: 190, width: 400, height: 500 });
});

test('the user’s zoom stays after a restart, and the window follows the mouse all the same', async () => {
  const zoom = () => shell.page.evaluate(() => devicePixelRatio);
  hands.turnTo('桌面 Shell');
  // Three steps up and one down: 110, 125, 150 and back to 125 percent.
  hands.press('ctrl+plus', 'ctrl+plus', 'ctrl+plus', 'ctrl+minus');
  await expect.poll(zoom).toBeCloseTo(1.25);
  // The same drag as without zoom must give the same place, so page pixels must not be taken for
  // screen pixels.
  hands.drag([900, 300], [700, 200]);
  await expect.poll(bounds).toEqual({ x: 410, y: 190, width: 700, height: 500 });
  // The minimum counts in screen pixels and must not be multiplied by the zoom, which would make
  // it 750 wide.
  await shell.run(({ window }) => window.setMinimumSize(600, 450));
  expect(windowProperty('桌面 Shell', 'WM_NORMAL_HINTS')).toContain('minimum size: 600 by 450');

  const ended = once(shell.host, 'exit');
  await shell.run(({ window }) => void window.close());
  // The next start uses the same folder, so the first host has to be gone by then.
  await ended;
  shell = await launchShell({ window: { title: '桌面 Shell' }, userData: shell.userData });
  await expect.poll(zoom).toBeCloseTo(1.25);
  hands.turnTo('桌面 Shell');
  hands.press('ctrl+0');
  await expect.poll(zoom).toBe(1);
});

test('a maximised window comes along with the mouse', async () => {
  await shell.run(({ window }) => window.maximize());
  await expect.poll(insideSize).toEqual([1920, 1080]);
  // Grips the title bar at half its width. The restored window keeps the mouse at its half, 350
  // pixels from the left: 900 - 350 = 550. The ten pixels from the top remain as well: 300 - 10 =
  // 290.
  hands.drag([960, 10], [900, 300]);
  await expect.poll(insideSize).toEqual([700, 500]);
  await expect.poll(bounds).toMatchObject({ x: 550, y: 290 });
});

test('a second window has the same bridge and its own identity', async () => {
  const opened = shell.page.context().waitForEvent('page');
  await shell.run(async ({ desktop, window, kept }) => {
    // Answers with what the host knows about the caller, so a call credited to the wrong window
    // shows in the numbers or in the comparison.
    desktop.calls.handle('who', ({ page, window: own }) => [page.id, own?.id, own === window]);
    const options = {
      title: 'Second',
      width: 500,
      height: 400,
      minWidth: 300,
      minHeight: 300,
      frameless: true,
    };
    // Kept in the host, because the later `run` calls need the same window and it can't be sent to
    // the test.
    kept.second = await desktop.windows.create(options);
  });
  const second = await opened;
  await shell.run(({ kept }) =>
    (kept.second as { page: { load(address: string): unknown } }).page.load('http://shell.localhost/'),
  );
  const who = () => (globalThis as unknown as { shell: { who(): unknown } }).shell.who();
  expect(await shell.page.evaluate(who)).toEqual([1, 1, true]);
  expect(await second.evaluate(who)).toEqual([2, 2, false]);
  const left = await shell.run(async ({ desktop, kept }) => {
    const window = kept.second as {
      close(): Promise<void>;
      closed: boolean;
      onClosed(listener: () => void): void;
    };
    // The listener is added before `close`, so the event can't come too early. `left` then shows
    // that the list of windows has dropped the closed one.
    const closed = new Promise<void>((resolve) => window.onClosed(resolve));
    await window.close();
    await closed;
    return [window.closed, desktop.windows.all().length];
  });
  expect(left).toEqual([true, 1]);
});
