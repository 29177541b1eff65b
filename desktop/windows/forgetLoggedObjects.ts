import type { ProtocolSession } from '../chromium/ProtocolConnection';

/** How many messages are kept for debugging. */
const kept = 50;

/**
 * With the debugging protocol attached, the browser retains 1,000 console messages and every object they reference. In
 * a page that runs for days, that leaks memory.
 */
export function forgetLoggedObjects(session: ProtocolSession): void {
  let logged = 0;
  session.on('Runtime.consoleAPICalled', ({ args }) => {
    if (!args.some(({ objectId }) => objectId)) return;
    logged = (logged + 1) % kept;
    if (logged === 0) session.tell('Runtime.discardConsoleEntries');
  });
}
