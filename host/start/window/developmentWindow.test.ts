/*
 * Exercises loading and recovery of a development page on fake time. Page loads and reloads are
 * spied on and page events are raised by hand, so each test moves the clock to just before or
 * after a delay and counts the calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { testWindow } from '../../bridge/testing/testDesktop';
import { installDevWindowRecovery, loadDevServerWindow } from './developmentWindow';

// Fake timers replace the global setTimeout but not the promise version that the code imports.
// This sends the latter through the global one, looked up at each call.
vi.mock('node:timers/promises', () => ({
  setTimeout: (ms: number) => new Promise((resolve) => setTimeout(resolve, ms)),
}));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pageServer = 'http://localhost:5173/';

it('tries an unreachable page server 20 times, at growing intervals', async () => {
  const window = testWindow();
  const load = vi.spyOn(window.page, 'load').mockRejectedValue(new Error('ERR_CONNECTION_REFUSED'));
  const log = vi.fn();
  // Returns after the first failure; the retries go on in the background.
  await loadDevServerWindow(window, pageServer, log);
  expect(load).toHaveBeenCalledTimes(1);
  // The first pause is 500 + 250 * 1 = 750 ms.
  await vi.advanceTimersByTimeAsync(749);
  expect(load).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(load).toHaveBeenCalledTimes(2);
  // All 19 pauses together take under a minute, so ten minutes also prove that no 21st attempt
  // follows.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(load).toHaveBeenCalledTimes(20);
  expect(log).toHaveBeenLastCalledWith(
    expect.objectContaining({ statusText: 'attempt:20', response: 'ERR_CONNECTION_REFUSED' }),
  );
});

it('reloads a page once for several crashes within 800 ms', async () => {
  const window = testWindow();
  const reload = vi.spyOn(window.page, 'reload');
  const log = vi.fn();
  installDevWindowRecovery(window, '', log);
  for (let crash = 0; crash < 3; crash++) window.page.notify('crashed', 'killed');
  await vi.advanceTimersByTimeAsync(800);
  expect(reload).toHaveBeenCalledTimes(1);
  expect(log.mock.calls).toEqual([
    [expect.objectContaining({ path: 'dev-window-recovery', statusText: 'render-process-gone:killed' })],
  ]);
  window.page.notify('unresponsive');
  // Closing during the 800 ms must cancel the reload already scheduled.
  await window.close();
  await vi.advanceTimersByTimeAsync(800);
  expect(reload).toHaveBeenCalledTimes(1);
});

it('looks only at failures of the page server', async () => {
  const window = testWindow();
  const load = vi.spyOn(window.page, 'load');
  installDevWindowRecovery(window, pageServer, () => {});
  window.page.notify('load-failed', { address: 'http://elsewhere/', reason: 'refused' });
  await vi.advanceTimersByTimeAsync(800);
  expect(load).not.toHaveBeenCalled();
  // An address below the server's counts too, but recovery loads the server's own address.
  window.page.notify('load-failed', { address: `${pageServer}a`, reason: 'refused' });
  await vi.advanceTimersByTimeAsync(800);
  expect(load).toHaveBeenCalledWith(pageServer);
});
