/*
 * Keeps a development window usable while its page server starts, fails or restarts. The first
 * load retries itself with growing pauses; afterwards page events schedule delayed reloads. Both
 * check for a closed window again after each pause.
 */
import { setTimeout as wait } from 'node:timers/promises';
import type { DesktopWindow } from '../../../desktop/Desktop';
import type { LocalStep } from '../../cloud/logLocalStep';

const lastAttempt = 20;

/** Loads the page from the development server, retrying in the background while the server starts. */
export async function loadDevServerWindow(
  window: DesktopWindow,
  address: string,
  log: (step: LocalStep) => void,
  attempt = 1,
): Promise<void> {
  try {
    await window.page.load(address);
  } catch (error) {
    log({
      path: 'dev-window-load-failed',
      ok: false,
      status: 0,
      statusText: `attempt:${attempt}`,
      response: error instanceof Error ? error.message : String(error),
    });
    if (window.closed || attempt >= lastAttempt) return;
    // Not awaited, so the caller goes on after the first failure. Pauses grow from 750 ms by 250
    // ms each and stay at 5 seconds from the 18th attempt.
    void wait(Math.min(5_000, 500 + 250 * attempt)).then(() => {
      if (!window.closed) return loadDevServerWindow(window, address, log, attempt + 1);
    });
  }
}

/** In development, reloads a page that crashed, hangs or lost its server. */
export function installDevWindowRecovery(
  window: DesktopWindow,
  devServerUrl: string,
  log: (step: LocalStep) => void,
): void {
  // Held per installation; one pending reload absorbs further events.
  let scheduled = false;

  const reload = (reason: string) => {
    if (scheduled || window.closed) return;
    scheduled = true;
    log({
      path: 'dev-window-recovery',
      ok: true,
      status: 200,
      statusText: reason,
      response: 'reload_scheduled',
    });
    void wait(800).then(async () => {
      // Cleared before loading, so that a failure of this very load can schedule another.
      scheduled = false;
      if (window.closed) return;
      await (devServerUrl ? window.page.load(devServerUrl) : window.page.reload()).catch(() => {});
    });
  };

  window.page.on('crashed', (reason) => reload(`render-process-gone:${reason}`));
  window.page.on('unresponsive', () => reload('unresponsive'));
  window.page.on('load-failed', ({ address, reason }) => {
    if (devServerUrl && address.startsWith(devServerUrl)) reload(`did-fail-load:${reason}`);
  });
}
