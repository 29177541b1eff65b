import type { PageMessage, PageSetup } from '../calls/messages';
import type { PageCalls } from '../calls/PageCalls';
import type { ProtocolSession } from '../chromium/ProtocolConnection';
import type { WindowOptions } from '../Desktop';
import type { FileSchemes } from '../server/FileSchemes';
import type { StorageJournal } from '../storage/StorageJournal';
import { systemOpener } from '../system/systemOpener';
import type { ChromiumWindow } from './ChromiumWindow';
import type { ChromiumWindows } from './ChromiumWindows';
import { forgetLoggedObjects } from './forgetLoggedObjects';
import type { PageMenus } from './PageMenus';
import { pageScript } from './pageScript';

interface Surroundings {
  setup: Omit<PageSetup, 'title' | 'frameless' | 'keys'>;
  calls: PageCalls;
  journal: StorageJournal;
  menus: PageMenus;
  schemes: FileSchemes;
  windows: ChromiumWindows;
  refuses: ((address: string) => boolean) | undefined;
}

/** Installs the page script and its message handlers before the first document runs. */
export async function preparePage(
  window: ChromiumWindow,
  { title }: WindowOptions,
  at: Surroundings,
): Promise<void> {
  const { page, frameless } = window;
  const { session } = page;
  const { line } = at.setup;
  /** The chunks of long messages received so far, by document. */
  const begun = new Map<number, string>();
  session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    const text = (begun.get(executionContextId) ?? '') + payload.slice(1);
    if (payload.startsWith('+')) return void begun.set(executionContextId, text);
    begun.delete(executionContextId);
    hear(JSON.parse(text), window, executionContextId, at).catch((error) => {
      console.error('A message of a page could not be followed:', error);
    });
  });
  // Context ids restart after a crash.
  page.on('crashed', () => begun.clear());
  forgetLoggedObjects(session);
  const source = pageScript({ ...at.setup, title, frameless, keys: at.menus.keys() });
  await Promise.all([
    page.begin(),
    session.send('Runtime.addBinding', { name: line }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    interceptRequests(session, at),
    // A window that a page opened waits until everything is in place.
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
}

/** Hosts that may be on this computer or its network. Few, since the browser waits for an answer to each match. */
const privateHosts = [
  ...['localhost', '0.', '10.', '100.', '127.', '169.254.', '172.', '192.', '['].map((start) => `${start}*`),
  // A name may end in a dot.
  ...['local', 'local.', 'internal', 'internal.', 'localhost.'].flatMap((end) => [
    `*.${end}/*`,
    `*.${end}:*`,
  ]),
  // The pages' own address has no port.
  '*.localhost:*',
].map((host) => `http*://${host}`);

/** The browser can't load custom schemes, so they are redirected to the page server. */
async function interceptRequests(session: ProtocolSession, at: Surroundings): Promise<void> {
  const { schemes, setup, refuses } = at;
  const files = schemes.names().map((scheme) => `${scheme}://*`);
  const patterns = [...files, ...(refuses ? privateHosts : [])].map((urlPattern) => ({ urlPattern }));
  if (patterns.length === 0) return;
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    if (request.url.startsWith('http')) {
      if (refuses?.(request.url))
        session.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      else session.tell('Fetch.continueRequest', { requestId });
      return;
    }
    const location = `${setup.origin}${setup.filesPath}${encodeURIComponent(request.url)}`;
    const responseHeaders = [{ name: 'Location', value: location }];
    session.tell('Fetch.fulfillRequest', { requestId, responseCode: 302, responseHeaders });
  });
  await session.send('Fetch.enable', { patterns });
}

/** What any document in a window reports: the window's own state and the user's grip on it. */
const windowMessages: PageMessage['kind'][] = ['focus', 'screens-changed', 'restore', 'resize'];

async function hear(
  message: PageMessage,
  window: ChromiumWindow,
  context: number,
  at: Surroundings,
): Promise<void> {
  const sender = window.page.frames.context(context);
  // A foreign document could make the page's script send any message.
  if (sender?.origin !== at.setup.origin && !windowMessages.includes(message.kind)) return;
  switch (message.kind) {
    case 'call':
      return sender && at.calls.receive(window, sender, message);
    case 'stored':
      return at.journal.record(message.key, message.value, message.writes);
    case 'storedAll':
      return at.journal.adopt(message);
    case 'restore':
      return window.restore();
    case 'resize':
      return window.pull(message);
    case 'open':
      // Any other address could start a program.
      return /^https?:/.test(message.address) ? systemOpener.openExternal(message.address) : undefined;
    case 'focus':
      return at.windows.setFocus(window, message.focused);
    case 'screens-changed':
      return at.windows.displays.announceChange();
    case 'picked':
      return at.menus.picked(message.menu, message.entry);
    case 'edit':
      return window.page.edit(message.command);
    case 'key':
      return at.menus.pressed(message.index);
  }
}
