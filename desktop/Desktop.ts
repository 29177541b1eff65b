import type { RequestListener } from 'node:http';

/**
 * The interface between the host and a window system. This folder implements it with an installed Chromium; another
 * shell could replace it. Nothing here knows the product.
 */
export interface Desktop {
  readonly windows: Windows;
  readonly calls: Calls;
  readonly storage: PageStorage;
  readonly files: FileAddresses;
  readonly dialogs: Dialogs;
  readonly menus: Menus;
  readonly opener: Opener;
  readonly secrets: SecretStorage;
  readonly folders: StandardFolders;
  readonly displays: Displays;
  readonly process: DesktopProcess;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Windows {
  create(options: WindowOptions): Promise<DesktopWindow>;
  /** Every window that is not closed. */
  all(): DesktopWindow[];
  focused(): DesktopWindow | null;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Centred when absent. */
  position?: { x: number; y: number };
  frameless: boolean;
  /** Shown for pages that name no icon of their own. */
  iconPath?: string;
}

export interface DesktopWindow {
  readonly id: number;
  readonly page: Page;
  readonly closed: boolean;
  /** False where the system keeps its frame although none was asked for. */
  readonly frameless: boolean;
  bounds(): Promise<Rectangle>;
  setBounds(bounds: Partial<Rectangle>): Promise<void>;
  setMinimumSize(width: number, height: number): Promise<void>;
  /** Centres the window on its screen, resizing it in the same step when a size is given. */
  centre(size?: { width: number; height: number }): Promise<void>;
  isMaximized(): Promise<boolean>;
  maximize(): Promise<void>;
  restore(): Promise<void>;
  minimize(): Promise<void>;
  isMinimized(): Promise<boolean>;
  focus(): Promise<void>;
  close(): Promise<void>;
  onClosed(listener: () => void): () => void;
}

/** One document tree in a window. Frames are compared by identity. */
export interface Page {
  readonly id: number;
  readonly destroyed: boolean;
  /** Null while there is none, for example after a crash. */
  readonly topFrame: PageFrame | null;
  /** Resolves when the first load has ended; rejects when the address could not be loaded. */
  load(address: string): Promise<void>;
  reload(): Promise<void>;
  /** Sends an event to the page's subscribers. Does nothing when the page is gone. */
  send(event: string, payload: unknown): void;
  on(notice: 'navigation-started', listener: (frame: PageFrame) => void): () => void;
  on(notice: 'in-page-navigation', listener: (frame: PageFrame) => void): () => void;
  on(notice: 'load-finished', listener: () => void): () => void;
  on(notice: 'load-failed', listener: (failure: { address: string; reason: string }) => void): () => void;
  on(notice: 'crashed', listener: (reason: string) => void): () => void;
  on(notice: 'unresponsive', listener: () => void): () => void;
  on(notice: 'destroyed', listener: () => void): () => void;
}

export interface PageFrame {
  /** The current address of the frame; empty when the frame is gone. */
  readonly address: string;
}

/** Who made a call. `window` is null when it closed in the meantime. */
export interface CallSender {
  readonly page: Page;
  readonly frame: PageFrame;
  readonly window: DesktopWindow | null;
}

export interface Calls {
  /** One handler per name, for the life of the process. Bytes arrive and leave as `Uint8Array`. */
  handle(name: string, handler: (sender: CallSender, ...args: unknown[]) => unknown): void;
}

/** The durable keys of page storage. */
export interface PageStorage {
  /**
   * Resolves once all earlier writes are on disk; rejects on a disk failure. A paid request is sent only after this, so
   * that its record survives a power cut.
   */
  saved(): Promise<void>;
}

export type ResolveFile = (address: string, method?: string) => string | null | Promise<string | null>;

export interface FileAddresses {
  /** Lets pages show files under `scheme://…`; `resolve` gives the file, or null when there is none to show. */
  serveScheme(scheme: string, resolve: ResolveFile): void;
  /** Serves requests below a path such as "/name/" on the pages' origin. The request URL keeps the prefix. */
  servePath(path: string, answer: RequestListener): void;
}

export interface OpenDialogOptions {
  title: string;
  defaultPath?: string;
  kind: 'files' | 'file' | 'folder';
  filters?: { name: string; extensions: string[] }[];
  owner?: DesktopWindow | null;
}

export interface SaveDialogOptions {
  title: string;
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
  owner?: DesktopWindow | null;
}

export interface MessageOptions {
  kind: 'info' | 'warning' | 'error' | 'question';
  title: string;
  message: string;
  detail?: string;
  /** Answered by their index. One button "确定" when absent. */
  buttons?: string[];
  /**
   * The index of the button that is both the default and the answer when the box is closed. When absent, the first
   * button is the default and closing answers the last.
   */
  safeButton?: number;
  owner?: DesktopWindow | null;
}

export interface Dialogs {
  /** The chosen paths; empty when the user cancelled. */
  open(options: OpenDialogOptions): Promise<string[]>;
  /** Null when the user cancelled. */
  save(options: SaveDialogOptions): Promise<string | null>;
  message(options: MessageOptions): Promise<number>;
}

export interface MenuItem {
  label: string;
  enabled?: boolean;
  run: () => void;
}

export interface Menus {
  /** Finishes once the menu is shown, before the user picks. */
  showContextMenu(items: MenuItem[], owner: DesktopWindow | null): Promise<void>;
  /** An entry that works in every window by its key, such as "CommandOrControl+Shift+E". */
  addApplicationEntry(entry: { label: string; accelerator: string; run: () => void }): void;
}

export interface Opener {
  /** Opens a file with its program, a folder in the file manager. Answers the system's error text, or "". */
  openPath(path: string): Promise<string>;
  /** Opens an address in the system's browser. */
  openExternal(address: string): Promise<void>;
}

/** Encryption by the system; only the same user on this computer can decrypt. */
export interface SecretStorage {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

export interface StandardFolders {
  /** Fails when the system names none. */
  path(name: 'applicationData' | 'pictures' | 'documents' | 'downloads'): string;
}

export interface Displays {
  primaryWorkArea(): Promise<Rectangle>;
  /** Work area of the display that best matches the rectangle. */
  workAreaFor(bounds: Rectangle): Promise<Rectangle>;
  onChanged(listener: () => void): () => void;
}

export interface DesktopProcess {
  /** Of the browser that shows the windows, such as "Chrome/149.0.7827.54". */
  browserVersion(): Promise<string>;
  /** Runs before the process exits, in order of registration; a promise is awaited with a timeout. */
  beforeQuit(step: () => void | Promise<void>): void;
  quit(): void;
  /** The system asked the running program to show itself (macOS: a click on its dock icon). */
  onActivate(listener: () => void): () => void;
  /** Asks the system to open links of this scheme with this program. */
  registerScheme(scheme: string): void;
}
