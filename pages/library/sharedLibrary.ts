import { createStore } from 'zustand/vanilla';
import { surroundings } from '../base/surroundings';
import { writeIfRoom } from '../base/writeIfRoom';
import { type LocalAssetItem, loadLocalAssets } from './localAssets';

/** This computer's library as it was last read. All pages see the same one, and what any of them changes in it. */
interface SharedLibrary {
  readonly items: readonly LocalAssetItem[];
  readonly root: string;
  /** Only its first materials are known, until it has been read. */
  readonly isPart: boolean;
}

/** A library of this size is read while the user looks. Larger ones take seconds, and begin with what they last showed. */
const QUICKLY_READ = 2000;
/** The shell keeps no second copy of a key that begins like this. */
const FIRST_KEY = 'library.first.v1';
const FIRST_COUNT = 120;

export const libraryStore = createStore<SharedLibrary>(() => ({
  items: rememberedFirst(),
  root: '',
  isPart: true,
}));

export const sharedLibrary = libraryStore.getState;
const publish = libraryStore.setState;

type Change = (items: readonly LocalAssetItem[]) => readonly LocalAssetItem[];

let lastReading: Promise<void> | undefined;
/** Made since that reading began: its answer may not know them. */
let changes: Change[] = [];

/** Of several readings the one that began last counts, and all of them wait for it. */
export function readLibrary(): Promise<void> {
  const read = async () => {
    const { items, root } = await loadLocalAssets();
    if (reading !== lastReading) return lastReading;
    const current = changes.reduce((list, change) => change(list), items as readonly LocalAssetItem[]);
    publish({ items: current, root, isPart: false });
    rememberFirst(current);
  };
  changes = [];
  const reading: Promise<void> = read();
  lastReading = reading;
  return reading;
}

/** For a choice from the library: reading a large one again would keep the user waiting, and pages know it already. */
export async function readUnknownLibrary(): Promise<void> {
  const { isPart, items } = sharedLibrary();
  if (isPart || items.length <= QUICKLY_READ) await readLibrary();
}

/** Shows at once what the host has already done. */
export function changeLibrary(change: Change): void {
  changes.push(change);
  const current = sharedLibrary();
  publish({ ...current, items: change(current.items) });
}

function rememberFirst(items: readonly LocalAssetItem[]): void {
  if (items.length > QUICKLY_READ) writeIfRoom(FIRST_KEY, JSON.stringify(items.slice(0, FIRST_COUNT)));
  else surroundings.storage.removeItem(FIRST_KEY);
}

function rememberedFirst(): readonly LocalAssetItem[] {
  try {
    const items: unknown = JSON.parse(surroundings.storage.getItem(FIRST_KEY) ?? '[]');
    return Array.isArray(items) ? items : [];
  } catch {
    return [];
  }
}
