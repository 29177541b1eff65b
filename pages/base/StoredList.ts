import { storageKeys } from './storageKeys';
import { surroundings } from './surroundings';
import { areWritten } from './writeIfRoom';

/** Up to this many characters, rewriting a whole list is as cheap as writing one item apart. */
const INLINE_LIMIT = 32_000;

/** Lists with more items store their slot numbers apart too, in groups of about 50. */
const LARGEST_ROOT = 500;
const GROUP_SIZE = 50;

/** Follows from the slot alone, so an item that is added, moved or removed changes only the groups beside it. */
const endsGroup = (slot: number): boolean => (Math.imul(slot, 0x9e3779b1) >>> 0) * GROUP_SIZE < 2 ** 32;

/** The length of the JSON array of these items. */
export const listLength = (texts: readonly string[]): number =>
  texts.reduce((sum, text) => sum + text.length + 1, 1);

function groupsOf(slots: readonly number[]): string[] {
  const ends = slots.flatMap((slot, place) => (endsGroup(slot) ? place + 1 : []));
  return [0, ...ends]
    .map((start, group) => slots.slice(start, ends[group]))
    .filter((group) => group.length > 0)
    .map((group) => JSON.stringify(group));
}

/**
 * A list of JSON objects in page storage, in which a write costs only as much as the items that changed.
 *
 * The key holds a JSON array. In a short list its elements are the items. In a long one they are slot numbers, and each
 * item is stored under `<key>:item:<slot>`. In a very long one they name slots with arrays of slot numbers. Whatever
 * has changed goes to a new slot before the array is replaced, so a crash at any point leaves either the old list or
 * the new one.
 */
export class StoredList {
  readonly key: string;
  /** The array as it was last read or written; undefined before the first read. */
  private root: string | null | undefined;
  /** By the text of the item or group. */
  private slots = new Map<string, number>();
  private lastSlot = 0;
  /** A crash between two steps of a write leaves slots that the array doesn't name. */
  private mayHaveOrphans = true;

  constructor(key: string) {
    this.key = key;
  }

  /** True before the first read, and after somebody else has written the list. */
  get isStale(): boolean {
    return surroundings.storage.getItem(this.key) !== this.root;
  }

  /** Throws when the array or one of its items is damaged or missing. */
  read(): unknown[] {
    this.root = surroundings.storage.getItem(this.key);
    this.slots = new Map();
    this.mayHaveOrphans = true;
    const elements: unknown = JSON.parse(this.root ?? '[]');
    if (!Array.isArray(elements)) throw new Error('Not a list');
    const load = (element: unknown) =>
      typeof element === 'number' ? JSON.parse(this.load(element)) : element;
    return elements.map(load).flatMap((loaded) => (Array.isArray(loaded) ? loaded.map(load) : [loaded]));
  }

  /** For a list that `read` refused: the array's text, and the text of every item apart, last written first. */
  remains(): { root: string; items: string[] } {
    const slots = this.storedSlots().sort((a, b) => b - a);
    const [groups, items] = [new Map<string, string>(), [] as string[]];
    for (const slot of slots) {
      const text = this.load(slot);
      if (text.startsWith('[')) groups.set(String(slot), text.slice(1, -1));
      else items.push(text);
    }
    const root = this.root ?? '';
    const isOfSlots = /^[\d,[\]]*$/.test(root);
    return { root: isOfSlots ? root.replace(/\d+/g, (slot) => groups.get(slot) ?? slot) : root, items };
  }

  /** Replaces the list that was last read, and reads it back. False when storage refuses; nothing has changed then. */
  write(texts: readonly string[]): boolean {
    if (this.mayHaveOrphans) this.removeOrphans();
    const isLong = listLength(texts) > INLINE_LIMIT;
    if (this.commit(texts, () => isLong)) return true;
    // Moving unchanged items needs room for both copies. Without moving them, a removal always fits.
    const hasSlot = (text: string) => this.slots.has(text);
    return texts.some((text) => hasSlot(text) !== isLong) && this.commit(texts, hasSlot);
  }

  private commit(texts: readonly string[], isApart: (text: string) => boolean): boolean {
    const slots = new Map<string, number>();
    const slotOf = (text: string) => {
      const slot = slots.get(text) ?? this.slots.get(text) ?? ++this.lastSlot;
      slots.set(text, slot);
      return slot;
    };
    const isGrouped = texts.length > LARGEST_ROOT && texts.every(isApart);
    const elements = isGrouped
      ? groupsOf(texts.map(slotOf)).map(slotOf)
      : texts.map((text) => (isApart(text) ? slotOf(text) : text));
    const root = `[${elements.join()}]`;
    const added = [...slots].filter(([text]) => !this.slots.has(text));
    const items = added.map(([text, slot]) => [this.slotKey(slot), text] as const);
    const isStored = areWritten([...items, [this.key, root]]);
    const unused = isStored ? [...this.slots].filter(([text]) => !slots.has(text)) : added;
    if (isStored) Object.assign(this, { root, slots });
    for (const [, slot] of unused) surroundings.storage.removeItem(this.slotKey(slot));
    return isStored;
  }

  private removeOrphans(): void {
    const used = new Set(this.slots.values());
    for (const slot of this.storedSlots()) {
      if (!used.has(slot)) surroundings.storage.removeItem(this.slotKey(slot));
    }
    this.mayHaveOrphans = false;
  }

  private load(slot: number): string {
    const text = surroundings.storage.getItem(this.slotKey(slot)) ?? '';
    this.slots.set(text, slot);
    this.lastSlot = Math.max(this.lastSlot, slot);
    return text;
  }

  private storedSlots(): number[] {
    const prefix = this.slotKey('');
    return storageKeys(prefix)
      .map((key) => Number(key.slice(prefix.length)))
      .filter(Number.isSafeInteger);
  }

  private slotKey(slot: number | ''): string {
    return `${this.key}:item:${slot}`;
  }
}
