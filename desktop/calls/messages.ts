/** The messages between the page script and the shell. Both sides are compiled with these types. */

/** Describes the bridge object that is published in pages. */
export interface PageObject {
  /** Its global name. */
  name: string;
  values: Record<string, unknown>;
  /** Name of one more value: whether the system draws the window's frame. */
  frameValue?: string;
  calls: CallTable;
  events: Record<string, { name: string }>;
  /** Names of the calls that are given the local path of a picked file instead of its bytes. */
  pathCalls: string[];
}

/** Members and the names under which they call; groups of members may be nested. */
export interface CallTable {
  [member: string]: { name: string } | CallTable;
}

/** Everything that the page's script must know, set before it runs. */
export interface PageSetup {
  /** The random name of the page's channel to the shell; the page's own scripts never see it. */
  line: string;
  /** The only origin whose documents are given the object. */
  origin: string;
  bytesPath: string;
  title: string;
  object: PageObject;
  /** Where files of other schemes are found on the pages' own origin. */
  filesPath: string;
  /** Prefixes of the storage keys whose writes are copied to the shell. */
  storedKeys: string[];
  /** The write counter with which the browser's storage needs no comparison with the journal. */
  storedWrites: number | null;
  /** Where the page asks for that comparison. */
  restorePath: string;
  /** The menu of text fields; null for none. */
  editLabels: Record<EditCommand, string> | null;
  /** Keyboard shortcuts that work in every window. */
  keys: string[];
  /** F12 opens the browser's developer tools. */
  developerTools: boolean;
  /** The window has no system frame for moving or resizing it. */
  frameless: boolean;
}

/** A value that JSON can't carry: its path in the message, and the name under which it is transferred. */
export type Place = [path: (string | number)[], id: string];

/** A key of page storage with its last value; null when it was removed. */
export type StoredEntry = [key: string, value: string | null];

/** One copy of the kept keys, and how many writes led to it. */
export interface StoredState {
  entries: StoredEntry[];
  writes: number;
}

export type PageMessage =
  | { kind: 'call'; id: number; name: string; args: unknown[]; bytes?: Place[]; missing?: number[] }
  | { kind: 'stored'; key: string; value: string | null; writes: number }
  | ({ kind: 'storedAll' } & StoredState)
  /** Leave the maximised state. */
  | { kind: 'restore' }
  | {
      kind: 'resize';
      grip: Grip;
      from: { x: number; y: number; width: number; height: number };
      pulled: { x: number; y: number };
    }
  /** Show an address in the user's browser. */
  | { kind: 'open'; address: string }
  | { kind: 'focus'; focused: boolean }
  | { kind: 'screens-changed' }
  /** The user picked an entry of a menu. */
  | { kind: 'picked'; menu: number; entry: number }
  | { kind: 'edit'; command: EditCommand }
  /** One of `keys` was pressed. */
  | { kind: 'key'; index: number };

export interface MenuEntry {
  label: string;
  enabled: boolean;
}

/** Named as the browser names them. */
export type EditCommand = 'cut' | 'copy' | 'paste' | 'selectAll';

/** The window edges being dragged: -1 is left or top, 1 is right or bottom. */
export interface Grip {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

/** The page's listeners, called by the shell. `text` is JSON; without it the result is `undefined`. */
export interface PageListeners {
  answer(id: number, text?: string, bytes?: Place[]): void;
  /** The same with a text that is fetched like bytes, under this name. */
  longAnswer(id: number, textId: string, bytes?: Place[]): void;
  refuse(id: number, message: string): void;
  event(name: string, text: string): void;
  menu(id: number, items: MenuEntry[]): void;
  /** The file that a call of `pathCalls` was given, to look up its path. */
  pickedFile(id: string): unknown;
}
