/**
 * What a page takes from the browser around it. All that guards money (journals, coordinators, runners, and what
 * they use) reads the time, waits, stores and draws ids through `surroundings`, never through `Date.now`,
 * `setTimeout`, `localStorage`, `crypto` or `window`. A simulation enters surroundings of its own and drives the
 * real code through lost replies, kills and power cuts; new surroundings are a new page, which remembers nothing
 * but what was stored. The host is the global `orvanta` and the account `beginAccountScope`, in both worlds.
 */
export interface Surroundings {
  /** Milliseconds since 1970. */
  now(): number;
  /** Runs the step once, after the time; the answer calls it off. */
  after(milliseconds: number, step: () => void): () => void;
  randomUuid(): string;
  /** Outlives the page, and is shared by all its windows. */
  readonly storage: PageStorage;
  /** Lives as long as the window. */
  readonly windowStorage: PageStorage;
  /** Where pages tell each other that something has changed. */
  readonly events: EventTarget;
}

export type PageStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem' | 'key'>;

const browser: Surroundings = {
  now: () => Date.now(),
  after(milliseconds, step) {
    const timer = setTimeout(step, milliseconds);
    return () => clearTimeout(timer);
  },
  randomUuid: () => crypto.randomUUID(),
  get storage() {
    return localStorage;
  },
  get windowStorage() {
    return sessionStorage;
  },
  get events() {
    return globalThis;
  },
};

export let surroundings = browser;

/** @internal */
export function enterSurroundings(next: Surroundings = browser): void {
  surroundings = next;
}

/** Something that everything in the page shares, and that ends with the page. */
export function pageWide<Value>(make: () => Value): () => Value {
  const values = new WeakMap<Surroundings, Value>();
  return () => {
    const value = values.get(surroundings) ?? make();
    values.set(surroundings, value);
    return value;
  };
}
