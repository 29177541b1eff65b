import { useEffect, useRef, useState } from 'react';
import { UserRefusal } from '../../contracts/errors/customerMessage';
import { libraryFailureText } from './libraryFailureText';
import type { LocalAssetItem } from './localAssets';

export interface LibraryPickOptions {
  /** The entries that are offered. */
  load: () => Promise<LocalAssetItem[]>;
  /** Without it, a press on an entry takes it at once. */
  multiple: boolean;
  maxSelections?: number;
  /** Reads the chosen entries. The answer hands them over, unless the picker has closed meanwhile. */
  take: (items: LocalAssetItem[], signal: AbortSignal) => Promise<() => void>;
  onClose: () => void;
}

/** Lists the local library and takes entries from it. What arrives after the picker has closed is dropped. */
export function useLibraryPick(options: LibraryPickOptions) {
  const { load, take, onClose, multiple, maxSelections = Number.POSITIVE_INFINITY } = options;
  const [items, setItems] = useState<LocalAssetItem[]>([]);
  const [busy, setBusy] = useState<'listing' | { reading: string }>();
  const [error, setError] = useState('');
  const [selected, setSelected] = useState<readonly string[]>([]);

  const closed = useRef<AbortController>(null);
  useEffect(() => {
    const controller = new AbortController();
    closed.current = controller;
    return () => controller.abort();
  }, []);

  /** One thing at a time; the failure of the last one is shown until the next begins. */
  const run = async (
    work: NonNullable<typeof busy>,
    otherwise: string,
    step: (signal: AbortSignal) => Promise<void>,
  ) => {
    const signal = closed.current?.signal;
    if (busy || !signal) return;
    setBusy(work);
    setError('');
    try {
      await step(signal);
    } catch (failure) {
      if (!signal.aborted) setError(libraryFailureText(failure, otherwise));
    }
    if (!signal.aborted) setBusy(undefined);
  };

  const list = () =>
    run('listing', '读取本地资产库失败', async (signal) => {
      if (!globalThis.orvanta) throw new UserRefusal('当前环境无法读取本地资产库');
      const offered = await load();
      if (!signal.aborted) setItems(offered.filter(({ id }) => id));
    });

  const choose = (ids: readonly string[]) => {
    const chosen = ids.flatMap((id) => items.find((item) => item.id === id) ?? []);
    const [first] = chosen;
    if (!first || chosen.length < ids.length) return;
    void run({ reading: first.id }, '读取本地图片失败', async (signal) => {
      const handOver = await take(chosen, signal);
      if (signal.aborted) return;
      handOver();
      onClose();
    });
  };

  const press = (id: string) => {
    if (!multiple) choose([id]);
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
    listing: busy === 'listing',
    reading: typeof busy === 'object' ? busy.reading : undefined,
    error,
    selected,
    list,
    press,
    reset,
    confirm: () => choose(selected),
  };
}
