/*
 * Stands in for the window system in unit tests, with a single window and page. What the code
 * under test does is recorded in arrays and maps that a test reads afterwards, while the test
 * steers the outcome by queueing dialog answers or setting plain fields. Handlers registered
 * through `calls` land in `handlers`, where a test can look them up and call them directly. Apart
 * from `folders.path`, which creates real directories below the given folder, everything stays in
 * memory.
 */
import { mkdirSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import type {
  CallSender,
  Desktop,
  DesktopWindow,
  MenuItem,
  MessageOptions,
  OpenDialogOptions,
  Page,
  PageFrame,
  Rectangle,
  ResolveFile,
  SaveDialogOptions,
} from '../../../desktop/Desktop';

type Handler = (sender: CallSender, ...args: unknown[]) => unknown;

/** A window system in memory. Tests put the user's answers in and read what was asked and shown. */
export interface TestDesktop extends Desktop {
  readonly mainWindow: TestWindow;
  readonly handlers: Map<string, Handler>;
  /** Answers of the next dialogs, taken in order; without one the user cancels. */
  readonly answers: { open: string[][]; save: string[]; message: number[] };
  readonly dialogsShown: (OpenDialogOptions | SaveDialogOptions | MessageOptions)[];
  readonly menusShown: MenuItem[][];
  /** Paths and addresses handed to the system. */
  readonly opened: string[];
  /** What the system answers when a path is opened; "" stands for success. */
  openPathError: string;
  /** Files that pages see under a scheme. */
  readonly schemes: Map<string, ResolveFile>;
  /** What answers under a path of the page's own origin. */
  readonly paths: Map<string, RequestListener>;
  secretsAvailable: boolean;
  quitAsked: boolean;
  /** Runs what must happen before the process ends. */
  runQuitSteps(): Promise<void>;
}

export interface TestPage extends Page {
  destroyed: boolean;
  /**
   * Tests assign this to show another document. Trust checks compare frames by identity, so a
   * sender must carry this very object to count as the top frame.
   */
  topFrame: PageFrame | null;
  readonly sent: { event: string; payload: unknown }[];
  /** Tells the listeners of a notice. */
  notify(notice: string, detail?: unknown): void;
}

export interface TestWindow extends DesktopWindow {
  readonly page: TestPage;
  closed: boolean;
  readonly state: { bounds: Rectangle; minimum: [number, number]; maximized: boolean; minimized: boolean };
  /**
   * Names of the operations performed on the window, in call order. Closing it and querying its
   * state leave no entry.
   */
  readonly steps: string[];
}

export function testDesktop(folder: string): TestDesktop {
  const handlers = new Map<string, Handler>();
  const quitSteps: (() => void | Promise<void>)[] = [];
  const workArea = { x: 0, y: 0, width: 1920, height: 1080 };
  const window = testWindow();

  const desktop: TestDesktop = {
    mainWindow: window,
    handlers,
    answers: { open: [], save: [], message: [] },
    dialogsShown: [],
    menusShown: [],
    opened: [],
    openPathError: '',
    schemes: new Map(),
    paths: new Map(),
    secretsAvailable: true,
    quitAsked: false,
    async runQuitSteps() {
      // Steps run one at a time in the order they were registered, and one that rejects keeps the
      // later ones from running. They stay registered, so a second call runs them again.
      for (const step of quitSteps) await step();
    },
    windows: {
      // Hands out the window made above whatever the caller asks for, so a created window and
      // `mainWindow` are the same object.
      create: async () => window,
      all: () => (window.closed ? [] : [window]),
      focused: () => (window.closed ? null : window),
    },
    calls: {
      handle(name, handler) {
        // Without this check the map would silently replace the first handler, and a channel
        // registered twice would go unnoticed.
        if (handlers.has(name)) throw new Error(`The channel ${name} has two handlers`);
        handlers.set(name, handler);
      },
    },
    storage: { saved: async () => {} },
    files: {
      serveScheme: (scheme, resolve) => void desktop.schemes.set(scheme, resolve),
      servePath: (path, answer) => void desktop.paths.set(path, answer),
    },
    dialogs: {
      async open(options) {
        desktop.dialogsShown.push(options);
        return desktop.answers.open.shift() ?? [];
      },
      async save(options) {
        desktop.dialogsShown.push(options);
        return desktop.answers.save.shift() ?? null;
      },
      async message(options) {
        desktop.dialogsShown.push(options);
        // Without a queued answer the safe button is chosen, otherwise the last one: index 2 of
        // three buttons, or 0 when no buttons are given. A queued 0 counts as an answer, because
        // `??` passes over only null and undefined.
        return desktop.answers.message.shift() ?? options.safeButton ?? (options.buttons?.length ?? 1) - 1;
      },
    },
    menus: {
      showContextMenu: async (items) => void desktop.menusShown.push(items),
      addApplicationEntry: () => {},
    },
    opener: {
      async openPath(path) {
        desktop.opened.push(path);
        return desktop.openPathError;
      },
      openExternal: async (address) => void desktop.opened.push(address),
    },
    secrets: {
      available: async () => desktop.secretsAvailable,
      // Not readable as it stands, so that a test can tell a protected file from a plain one.
      encrypt: async (text) => Buffer.from(Buffer.from(text).map((byte) => byte ^ 0x5a)),
      // The same XOR undoes itself: 'A' is 0x41, is stored as 0x1b, and 0x1b ^ 0x5a gives 0x41
      // again.
      decrypt: async (bytes) => Buffer.from(bytes.map((byte) => byte ^ 0x5a)).toString(),
    },
    folders: {
      path(name) {
        const path = join(folder, name);
        // With `recursive`, asking for the same folder again does not fail because it already
        // exists.
        mkdirSync(path, { recursive: true });
        return path;
      },
    },
    displays: {
      primaryWorkArea: async () => workArea,
      workAreaFor: async () => workArea,
      onChanged: () => () => {},
    },
    process: {
      browserVersion: async () => 'Chrome/149.0.0.0',
      beforeQuit: (step) => void quitSteps.push(step),
      quit: () => {
        // Only sets a flag; the test process goes on, and the quit steps wait for `runQuitSteps`.
        desktop.quitAsked = true;
      },
      onActivate: () => () => {},
      registerScheme: () => {},
    },
  };
  return desktop;
}

export function testWindow(): TestWindow {
  const closedListeners = new Set<() => void>();
  const state = {
    bounds: { x: 0, y: 0, width: 600, height: 740 },
    minimum: [580, 700] as [number, number],
    maximized: false,
    minimized: false,
  };
  const steps: string[] = [];
  const window: TestWindow = {
    id: 1,
    page: testPage(),
    closed: false,
    frameless: true,
    state,
    steps,
    // Returns a copy, because `setBounds` and `centre` change the stored object in place and would
    // otherwise alter bounds a caller had kept.
    bounds: async () => ({ ...state.bounds }),
    async setBounds(bounds) {
      steps.push('setBounds');
      Object.assign(state.bounds, bounds);
    },
    async setMinimumSize(width, height) {
      steps.push('setMinimumSize');
      state.minimum = [width, height];
    },
    async centre(size) {
      steps.push('centre');
      // No position is computed: just the properties in `size` are overwritten, so a plain width
      // and height leave x and y as they were.
      Object.assign(state.bounds, size);
    },
    isMaximized: async () => state.maximized,
    async maximize() {
      steps.push('maximize');
      state.maximized = true;
    },
    // Clears both flags at once, so a window that was maximized and then minimized comes back as
    // neither.
    async restore() {
      steps.push('restore');
      state.maximized = false;
      state.minimized = false;
    },
    async minimize() {
      steps.push('minimize');
      state.minimized = true;
    },
    isMinimized: async () => state.minimized,
    focus: async () => void steps.push('focus'),
    async close() {
      // Both flags are set before the listeners run, so a listener that checks the window or page
      // already finds it gone.
      window.closed = true;
      window.page.destroyed = true;
      for (const listener of closedListeners) listener();
    },
    onClosed(listener) {
      closedListeners.add(listener);
      return () => closedListeners.delete(listener);
    },
  };
  return window;
}

function testPage(): TestPage {
  const listeners = new Set<{ notice: string; listener: (detail: never) => void }>();
  const sent: TestPage['sent'] = [];
  return {
    id: 1,
    destroyed: false,
    topFrame: { address: 'http://orvanta.localhost/' },
    sent,
    load: async () => {},
    reload: async () => {},
    send: (event, payload) => void sent.push({ event, payload }),
    on(notice: string, listener: (detail: never) => void) {
      // Wrapping the listener in an entry of its own lets the same function be registered twice,
      // with each returned function removing just its own registration.
      const entry = { notice, listener };
      listeners.add(entry);
      return () => listeners.delete(entry);
    },
    notify(notice, detail) {
      for (const entry of listeners) if (entry.notice === notice) entry.listener(detail as never);
    },
  };
}
