import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { ByteExchange } from './calls/ByteExchange';
import type { PageMessage, PageObject } from './calls/messages';
import { PageCalls } from './calls/PageCalls';
import { chromiumFlags, type MappedHost } from './chromium/chromiumFlags';
import { launchChromium } from './chromium/launchChromium';
import type { Desktop } from './Desktop';
import { PageServer } from './server/PageServer';
import { type PageSource, servePages } from './server/servePages';
import { KeyringSecrets } from './system/keyringSecrets';
import { ProgramLife } from './system/ProgramLife';
import { standardFolder } from './system/standardFolders';
import { systemOpener } from './system/systemOpener';
import { zenityDialogs } from './system/zenityDialogs';
import { ChromiumWindows } from './windows/ChromiumWindows';
import { pageScript } from './windows/pageScript';

export interface DesktopOptions {
  /** The program's name, for the window manager and the system's keyring. */
  name: string;
  /** Folder of this program's own things; the browser keeps its profile in it. */
  userData: string;
  /** The one origin of all pages, such as http://orvanta.localhost/. Page storage belongs to it for ever. */
  origin: string;
  pages: PageSource;
  /** What pages find before their first script runs. */
  object: PageObject;
  /** Beginnings of the page-storage keys that must survive a power cut. */
  storedKeys: string[];
  /** Size of the first window, which opens while the host still starts. */
  size: { width: number; height: number };
  /** One more name that is reached at a local port, and trusted by the hash of its certificate's key. */
  mappedHost?: MappedHost;
  /** For tests: another way into the browser; 0 takes any free port, named in the profile's DevToolsActivePort. */
  debuggingPort?: number;
}

/**
 * Starts the browser and answers at once, while it still comes up: handlers can be registered meanwhile,
 * and the first window waits for it.
 */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { name, userData, object } = options;
  const origin = new URL(options.origin);
  const server = new PageServer(origin.hostname);
  const bytes = new ByteExchange();
  server.mount('/', servePages(options.pages));
  server.mount(ByteExchange.path, bytes.handler);
  const profile = join(userData, 'browser');
  mkdirSync(profile, { recursive: true });
  const port = await server.listen();
  const browser = launchChromium(chromiumFlags({ ...options, origin, port, profile }));

  const line = `shell${randomBytes(12).toString('hex')}`;
  const calls = new PageCalls(bytes, object.pathCalls);
  const windows = new ChromiumWindows({
    connection: browser.connection,
    ears: line,
    firstLoad: { address: origin.href, admit: () => server.admitCookieOnly() },
    async prepare(window, { title }) {
      const { session } = window.page;
      const { storedKeys } = options;
      const setup = { line, origin: origin.origin, bytesPath: ByteExchange.path, title, object, storedKeys };
      const cookie = { ...server.cookie, url: origin.href, httpOnly: true, sameSite: 'Strict' as const };
      session.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
        const message: PageMessage = JSON.parse(payload);
        if (message.kind === 'call') calls.receive(window, executionContextId, message);
      });
      await Promise.all([
        window.page.begin(),
        session.send('Runtime.addBinding', { name: line }),
        session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageScript(setup) }),
        browser.connection.browser.send('Storage.setCookies', { cookies: [cookie] }),
        session.send('Runtime.runIfWaitingForDebugger'),
      ]);
    },
  });

  const program = new ProgramLife(browser);
  return {
    windows,
    calls,
    files: {
      serveScheme: () => {},
      servePath: (path, answer) => server.mount(path, { request: answer }),
    },
    dialogs: zenityDialogs,
    menus: { showContextMenu: async () => {}, addApplicationEntry: () => {} },
    opener: systemOpener,
    secrets: new KeyringSecrets(name),
    folders: { path: standardFolder, userData: () => userData },
    displays: windows.displays,
    process: program,
  };
}
