/*
 * Pins the macOS window geometry with worked numbers: first the safe work area, then the opening
 * layout and the clamping, which both build on it.
 */
import { expect, it } from 'vitest';
import { clampMacWindowToWorkArea, macSafeWorkArea, macWindowLayout } from './macWindowBounds';

const area = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const laptop = area(0, 25, 1440, 875);

// Sizes are rounded down before the margin is taken: 800.9 becomes 800, less 24 is 776. The margin
// shrinks on tiny areas so that at least one pixel remains: a width of 10 gives floor(9 / 2) = 4
// per side and leaves 2.
it.each([
  ['a laptop', laptop, area(12, 37, 1416, 851)],
  ['a second display to the left', area(-1920, 0, 1920, 1080), area(-1908, 12, 1896, 1056)],
  ['parts of a pixel', area(0, 0, 800.9, 600.5), area(12, 12, 776, 576)],
  ['a very narrow one', area(5, 5, 10, 25), area(9, 17, 2, 1)],
  ['one pixel', area(0, 0, 1, 1), area(0, 0, 1, 1)],
  ['nothing', area(0, 0, 0, 0), area(0, 0, 1, 1)],
])('safe work area of %s', (_name, workArea, safe) => {
  expect(macSafeWorkArea(workArea)).toEqual(safe);
});

// Centring happens inside the safe area: x = 12 + (1416 - 600) / 2 = 420. In the last row the
// minimum falls with the room available.
it.each([
  ['auth' as const, laptop, area(420, 92, 600, 740), 580, 700],
  ['workspace' as const, laptop, area(12, 37, 1416, 851), 1100, 720],
  ['workspace' as const, area(0, 0, 2560, 1440), area(560, 240, 1440, 960), 1100, 720],
  ['workspace' as const, area(0, 0, 1024, 600), area(12, 12, 1000, 576), 1000, 576],
])('%s on %o', (mode, workArea, bounds, minWidth, minHeight) => {
  expect(macWindowLayout(mode, workArea)).toEqual({ bounds, minWidth, minHeight });
});

// The furthest x is 12 + 1416 - 1200 = 228. A window that fits is moved without being resized.
it.each([
  ['inside: nothing changes', area(100, 100, 1200, 750), area(100, 100, 1200, 750), 1100, 720],
  ['beyond the right and lower edge', area(1300, 800, 1200, 750), area(228, 138, 1200, 750), 1100, 720],
  ['beyond the left and upper edge', area(-500, 0, 1200, 750), area(12, 37, 1200, 750), 1100, 720],
  ['larger than the display', area(0, 0, 3000, 2000), area(12, 37, 1416, 851), 1100, 720],
])('clamps a window %s', (_name, bounds, expected, minWidth, minHeight) => {
  const current = { bounds, minWidth: 1100, minHeight: 720 };
  expect(clampMacWindowToWorkArea(current, laptop)).toEqual({ bounds: expected, minWidth, minHeight });
});

it('lowers the minimum with the window', () => {
  const current = { bounds: area(0, 0, 1440, 900), minWidth: 1100, minHeight: 720 };
  expect(clampMacWindowToWorkArea(current, area(0, 0, 824, 624))).toEqual({
    bounds: area(12, 12, 800, 600),
    minWidth: 800,
    minHeight: 600,
  });
});
