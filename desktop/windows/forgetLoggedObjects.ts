import type { ProtocolSession } from '../chromium/ProtocolConnection';

/** So many stay for whoever opens the browser's tools after a fault. */
const kept = 50;

/**
 * While the debugging protocol is in use, the browser keeps a thousand messages of a page's console, with every
 * object that was logged and all that hangs on it. A page that runs for days would fill the memory.
 */
export function forgetLoggedObjects(session: ProtocolSession): void {
  let logged = 0;
  session.on('Runtime.consoleAPICalled', ({ args }) => {
    if (!args.some(({ objectId }) => objectId)) return;
    logged = (logged + 1) % kept;
    if (logged === 0) session.tell('Runtime.discardConsoleEntries');
  });
}
