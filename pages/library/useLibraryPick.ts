import { useEffect, useMemo, useRef, useState } from 'react';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { useSelector } from '../base/useSelector';
import { libraryFailureText } from './libraryFailureText';
import type { LocalAssetItem } from './localAssets';
import { libraryStore, readUnknownLibrary } from './sharedLibrary';

export interface LibraryPickOptions {
  /** Which entries are offered. */
  isOffered: (item: LocalAssetItem) => boolean;
  /** Without it, a press on an entry takes it at once. */
  multiple: boolean;
  maxSelections?: number;
  /** Reads the chosen entries. The answer hands them over, unless the picker has closed meanwhile. */
  take: (items: LocalAssetItem[], signal: AbortSignal) => Promise<() => void>;
  onClose: () => void;
}

/** Lists the local library and takes entries from it. What arrives after the picker has closed is dropped. */
export function useLibraryPick(options: LibraryPickOptions) {
  const { isOffered, take, onClose, multiple, maxSelections = Number.POSITIVE_INFINITY } = options;
  const library = useSelector(libraryStore);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is offered doesn't change while the picker is open
  const items = useMemo(() => library.items.filter((item) => item.id && isOffered(item)), [library]);
  const [listing, setListing] = useState(false);
  /** The entry that is being read. */
  const [reading, setReading] = useState<string>();
  const [error, setError] = useState('');
  const [selected, setSelected] = useState<readonly string[]>([]);

  const closed = useRef<AbortController>(null);
  useEffect(() => {
    const controller = new AbortController();
    closed.current = controller;
    return () => controller.abort();
  }, []);

  const fail = (signal: AbortSignal, failure: unknown, otherwise: string) => {
    if (!signal.aborted) setError(libraryFailureText(failure, otherwise));
  };

  const list = async () => {
    const signal = closed.current?.signal;
    if (listing || !signal) return;
    setListing(true);
    setError('');
    try {
      if (!globalThis.orvanta) throw new UserRefusal('当前环境无法读取本地资产库');
      await readUnknownLibrary();
    } catch (failure) {
      fail(signal, failure, '读取本地资产库失败');
    }
    if (!signal.aborted) setListing(false);
  };

  const choose = async (ids: readonly string[]) => {
    const signal = closed.current?.signal;
    const chosen = ids.flatMap((id) => items.find((item) => item.id === id) ?? []);
    const [first] = chosen;
    if (reading !== undefined || !signal || !first || chosen.length < ids.length) return;
    setReading(first.id);
    setError('');
    try {
      const handOver = await take(chosen, signal);
      if (signal.aborted) return;
      handOver();
      onClose();
    } catch (failure) {
      fail(signal, failure, '读取本地图片失败');
    }
    if (!signal.aborted) setReading(undefined);
  };

  const press = (id: string) => {
    if (!multiple) void choose([id]);
    else if (selected.includes(id)) setSelected(selected.filter((other) => other !== id));
    else if (selected.length >= maxSelections) return setError(`本次最多选择 ${maxSelections} 张图片`);
    else setSelected([...selected, id]);
    setError('');
  };

  const reset = () => {
    setSelected([]);
    setError('');
  };

  return {
    items,
    listing,
    reading,
    error,
    selected,
    list,
    press,
    reset,
    confirm: () => choose(selected),
  };
}
