/**
 * The page's access to time, timers, storage, random ids and events. Code that guards money (journals, coordinators,
 * runners and what they use) goes through `surroundings`, never `Date.now`, `setTimeout`, `localStorage`, `crypto` or
 * `window`, so that the simulation can drive it through lost replies, kills and power cuts. New surroundings model a
 * new page, which keeps only what was stored. The host is always the global `orvanta`, and the account is set with
 * `beginAccountScope`.
 */
export interface Surroundings {
  /** Milliseconds since 1970. */
  now(): number;
  /** Runs the step once after the delay; the returned function cancels it. */
  after(milliseconds: number, step: () => void): () => void;
  randomUuid(): string;
  /** Outlives the page, and is shared by all its windows. */
  readonly storage: PageStorage;
  /** Lives as long as the window. */
  readonly windowStorage: PageStorage;
  /** The event target for change events between pages. */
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

/** A lazily created value that the whole page shares, and that ends with the page. */
export function pageWide<Value>(make: () => Value): () => Value {
  const values = new WeakMap<Surroundings, Value>();
  return () => {
    const value = values.get(surroundings) ?? make();
    values.set(surroundings, value);
    return value;
  };
}
