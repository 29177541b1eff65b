/*
 * Drives WindowSizing with a recording test window and one fake display whose work area can be
 * changed. The tests read the window's resulting state, and its recorded steps where the number or
 * order of calls matters.
 */
import { expect, it } from 'vitest';
import type { Displays, Rectangle } from '../../../desktop/Desktop';
import { testWindow } from '../../bridge/testing/testDesktop';
import { WindowSizing } from './WindowSizing';

/**
 * The display object is shared with the fake, so a test can replace its work area and then call
 * changed to announce it. The answer of workAreaFor comes a turn late, so sizing really is
 * interrupted there.
 */
function sizedWindow(mac: boolean, workArea: Rectangle = { x: 0, y: 25, width: 1440, height: 875 }) {
  const window = testWindow();
  const display = { workArea, changed: () => {}, listening: false };
  const displays: Displays = {
    primaryWorkArea: async () => display.workArea,
    async workAreaFor() {
      await new Promise(setImmediate);
      return display.workArea;
    },
    onChanged(listener) {
      Object.assign(display, { changed: listener, listening: true });
      return () => {
        display.listening = false;
      };
    },
  };
  const sizing = new WindowSizing(window, displays, mac, { width: 1100, height: 720 });
  return { window, display, sizing };
}
/**
 * One turn runs the scheduled reconcile and another answers workAreaFor; the others are reserve.
 */
const settled = async () => {
  for (let turn = 0; turn < 5; turn++) await new Promise(setImmediate);
};

it('leaves the maximised state on macOS only', async () => {
  for (const mac of [true, false]) {
    const { window, sizing } = sizedWindow(mac);
    window.state.maximized = true;
    await sizing.setWindowMode('workspace');
    expect(window.state).toMatchObject({ maximized: !mac, minimum: [1100, 720] });
    // On macOS a margin of 12 is taken from each side: 1440 - 24 = 1416 and 875 - 24 = 851.
    // Elsewhere the preferred 1440 x 900 is only cut to the height of 875.
    expect(window.state.bounds).toMatchObject(
      mac ? { x: 12, y: 37, width: 1416, height: 851 } : { width: 1440, height: 875 },
    );
  }
});

it.each([
  ['large', [2560, 1400], [1440, 900]],
  ['small', [1366, 728], [1366, 728]],
  ['tiny', [1024, 600], [1024, 600]],
])('opens the workspace as far as a %s screen has room', async (_name, [width = 0, height = 0], size) => {
  const { window, sizing } = sizedWindow(false, { x: 0, y: 0, width, height });
  await sizing.setWindowMode('workspace');
  expect([window.state.bounds.width, window.state.bounds.height]).toEqual(size);
  expect(window.state.minimum).toEqual([Math.min(1100, width), Math.min(720, height)]);
});

it('fits the window once when displays change several times in one turn', async () => {
  const { window, display, sizing } = sizedWindow(true);
  await sizing.setWindowMode('workspace');
  window.steps.length = 0;
  sizing.installMacWindowReconcile();
  display.workArea = { x: 0, y: 0, width: 824, height: 624 };
  // All three notices come before the scheduled setImmediate runs, so the first one's flag absorbs
  // the others.
  for (let notice = 0; notice < 3; notice++) display.changed();
  await settled();
  // The minimum has to fall first, because the new width of 800 (824 - 24) is below the old
  // minimum of 1100.
  expect(window.steps).toEqual(['setMinimumSize', 'setBounds']);
  expect(window.state).toMatchObject({
    bounds: { x: 12, y: 12, width: 800, height: 600 },
    minimum: [800, 600],
  });
  await window.close();
  expect(display.listening).toBe(false);
});

it('adjusts only the minimum of a maximised window', async () => {
  const { window, display, sizing } = sizedWindow(true);
  await sizing.setWindowMode('workspace');
  window.steps.length = 0;
  window.state.maximized = true;
  display.workArea = { x: 0, y: 0, width: 824, height: 624 };
  // Called directly, without the listener, so awaiting it is enough.
  await sizing.reconcileMacWindowBounds();
  expect(window.steps).toEqual(['setMinimumSize']);
});
