// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { ShownContext } from './shown';
import { useLoadWhenShown } from './useLoadWhenShown';

afterEach(() => {
  vi.useRealTimers();
});

function Page({ load }: { load: () => Promise<boolean> }) {
  useLoadWhenShown(load);
  return null;
}

test('loads each time that it is shown, and again until the service answers', async () => {
  vi.useFakeTimers();
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  const load = vi.fn(async () => true);
  const root = createRoot(document.createElement('div'));
  // The act callback returns nothing to await, yet awaiting `show` also lets the promise of a load
  // that has just begun settle.
  const show = (shown: boolean) =>
    act(() =>
      root.render(
        <ShownContext value={shown}>
          <Page load={load} />
        </ShownContext>,
      ),
    );
  const loadsWithin = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    // Splicing empties the list of calls, so each count starts where the last one ended.
    return load.mock.calls.splice(0).length;
  };
  await show(true);
  expect(await loadsWithin(60_000)).toBe(1);
  await show(false);
  // Set before the page is shown, because the load starts as soon as the effect runs.
  load.mockResolvedValueOnce(false).mockResolvedValueOnce(false);
  await show(true);
  // Two failures and then the default success: loads at 0, 15 and 30 seconds, and none after that.
  expect(await loadsWithin(60_000)).toBe(3);
  load.mockResolvedValue(false);
  await show(false);
  await show(true);
  // Loads at 0 and 15 seconds; the next is due at 30, so a retry is still pending when the page is
  // hidden below.
  expect(await loadsWithin(20_000)).toBe(2);
  await show(false);
  expect(await loadsWithin(60_000)).toBe(0);
});
