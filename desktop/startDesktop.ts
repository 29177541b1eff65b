import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { ByteExchange } from './calls/ByteExchange';
import type { EditCommand, PageObject } from './calls/messages';
import { PageCalls } from './calls/PageCalls';
import { chromiumFlags, type MappedHost } from './chromium/chromiumFlags';
import { freeProfile } from './chromium/freeProfile';
import { launchChromium } from './chromium/launchChromium';
import { writePreferences } from './chromium/writePreferences';
import type { Desktop } from './Desktop';
import { FileSchemes } from './server/FileSchemes';
import { PageServer } from './server/PageServer';
import { sendFile } from './server/sendFile';
import { type PageSource, servePages } from './server/servePages';
import { StorageJournal } from './storage/StorageJournal';
import { serveRestore } from './storage/serveRestore';
import { systemDialogs } from './system/dialogs/systemDialogs';
import { KeyringSecrets } from './system/keyringSecrets';
import { ProgramLife } from './system/ProgramLife';
import { retryWhileHeld } from './system/retryWhileHeld';
import { standardFolder } from './system/standardFolders';
import { systemOpener } from './system/systemOpener';
import { ChromiumWindows } from './windows/ChromiumWindows';
import { PageMenus } from './windows/PageMenus';
import { viewerScript } from './windows/pageScript';
import { preparePage } from './windows/preparePage';
import { X11Windows } from './windows/x11/X11Windows';

export interface DesktopOptions {
  /** The program's name, for the window manager and the system's keyring. */
  name: string;
  /** The program's data folder; the browser keeps its profile in it. */
  userData: string;
  /**
   * The origin of all pages, such as http://orvanta.localhost/. Page storage is tied to it, so it must never change.
   */
  origin: string;
  pages: PageSource;
  /** The object that is published in each page before its first script runs. */
  object: PageObject;
  /** Prefixes of the page-storage keys that must survive a power cut. */
  storedKeys: string[];
  /** Labels of the context menu of text fields; without them there is no such menu. */
  editLabels?: Record<EditCommand, string>;
  /** Size of the first window, which opens while the host still starts. */
  size: { width: number; height: number };
  /** An extra host name that resolves to a local port, trusted by the hash of its certificate's key. */
  mappedHost?: MappedHost;
  /** Addresses that no page may load. Asked only about those that may name this computer or a private network. */
  refuses?: (address: string) => boolean;
  /** Lets F12 open the browser's developer tools, for a development start. */
  developerTools?: boolean;
  /** A DevTools port for tests; 0 takes a free port, named in the profile's DevToolsActivePort. */
  debuggingPort?: number;
}

/** Where pages find the files of `serveScheme` without a redirect: the whole address follows, encoded. */
export const filesPath = FileSchemes.path;

/** Granted without a prompt: the clipboard, the microphone and the screen layout. */
const pagePermissions: Protocol.Browser.PermissionType[] = [
  'audioCapture',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'windowManagement',
];

/**
 * Starts the browser and returns while it is still starting, so that handlers can be registered meanwhile. The first
 * window waits for it.
 */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { name, userData, object, storedKeys, editLabels = null, developerTools = false } = options;
  const origin = new URL(options.origin);
  const profile = join(userData, 'browser');

  const server = new PageServer(origin.hostname);
  const bytes = new ByteExchange();
  const schemes = new FileSchemes();
  server.mount('/', servePages(options.pages));
  server.mount(ByteExchange.path, bytes.handler);
  server.mount(FileSchemes.path, schemes.handler);
  const [port, x11, journal] = await Promise.all([
    server.listen(),
    X11Windows.open(name),
    retryWhileHeld(() => new StorageJournal(join(userData, 'page-storage.journal'))),
    retryWhileHeld(() => writePreferences(profile)),
    freeProfile(profile),
  ]);
  const position = (await x11?.centreFor(options.size)) ?? null;
  const browser = launchChromium(chromiumFlags({ ...options, origin, port, profile, position }), profile);

  const { browser: commands } = browser.connection;
  const cookie = { ...server.cookie, url: origin.href, httpOnly: true, sameSite: 'Strict' as const };
  const giveCookie = () => commands.send('Storage.setCookies', { cookies: [cookie] });
  const cookieSet = giveCookie();
  // A browser that fails to start reports the reason when it exits.
  cookieSet.catch(() => {});
  // Otherwise the browser would show its own permission prompts.
  commands.tell('Browser.grantPermissions', { origin: origin.origin, permissions: pagePermissions });

  const storedWrites = journal.trustedWrites();
  const calls = new PageCalls(bytes, object.pathCalls);
  const menus = new PageMenus(() => windows.focused() ?? windows.all()[0] ?? null);
  const line = `shell${randomBytes(12).toString('hex')}`;
  const restorePath = `/-/restore/${randomBytes(12).toString('hex')}/`;
  // Whatever emptied the storage of a running page has probably removed the cookie too.
  server.mount(
    restorePath,
    serveRestore(restorePath, journal, () => void giveCookie().catch(() => {})),
  );
  const paths = { bytesPath: ByteExchange.path, filesPath: FileSchemes.path, restorePath };
  const setup = {
    ...{ line, origin: origin.origin, object, storedKeys, storedWrites, editLabels, developerTools },
    ...paths,
  };
  let hasOpened = false;
  const windows: ChromiumWindows = new ChromiumWindows({
    connection: browser.connection,
    x11,
    centredSize: position && options.size,
    listenersName: line,
    viewerScript: viewerScript({ developerTools }),
    async prepare(window, windowOptions) {
      const prepared = preparePage(window, windowOptions, {
        ...{ setup, schemes, calls, journal, menus, windows },
        refuses: options.refuses,
      });
      await cookieSet;
      if (window.id > 1) return prepared;
      const { iconPath } = windowOptions;
      if (iconPath) {
        server.mount('/favicon.ico', {
          request: (request, response) => sendFile(request, response, iconPath),
        });
      }
      // The browser follows what it was told before it runs the first page, which waits for the last command. So the
      // page is answered while its process still starts.
      prepared.catch(() => {});
      const admit = () => {
        hasOpened = true;
        server.open();
        return prepared;
      };
      window.page.begun = { address: origin.href, admit };
    },
  });

  return {
    windows,
    calls,
    storage: journal,
    files: {
      serveScheme: (scheme, resolve) => schemes.serve(scheme, resolve),
      servePath: (path, answer) => server.mount(path, { request: answer }),
    },
    dialogs: systemDialogs,
    menus,
    opener: systemOpener,
    secrets: new KeyringSecrets(name),
    folders: { path: standardFolder },
    displays: windows.displays,
    process: new ProgramLife({
      name,
      browser,
      hasOpened: () => hasOpened,
      browserEnded: () => journal.browserEnded(join(profile, 'Default/Local Storage/leveldb')),
    }),
  };
}
