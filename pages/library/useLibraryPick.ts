import { useEffect, useRef, useState } from 'react';
import type { LocalAssetFilter } from '../../contracts/bridge/assetChannels';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { useSelector } from '../base/useSelector';
import { AssetPages } from './AssetPages';
import type { LocalAssetItem } from './localAssets';

export interface LibraryPickOptions {
  /** Which entries are offered. */
  offered: LocalAssetFilter;
  /** Without it, a press on an entry takes it at once. */
  multiple: boolean;
  maxSelections?: number;
  /** Reads the chosen entries. The returned function delivers them, unless the picker has closed meanwhile. */
  take: (items: LocalAssetItem[], signal: AbortSignal) => Promise<() => void>;
  onClose: () => void;
}

/** Lists the local library and takes entries from it. What arrives after the picker has closed is dropped. */
export function useLibraryPick(options: LibraryPickOptions) {
  const { offered, take, onClose, multiple, maxSelections = Number.POSITIVE_INFINITY } = options;
  const [pages] = useState(() => new AssetPages());
  const { items, filter, error: listError } = useSelector(pages);
  /** Of all that is offered, whatever is searched for. */
  const [total, setTotal] = useState(0);
  const [listing, setListing] = useState(false);
  /** The entry that is being read. */
  const [reading, setReading] = useState<string>();
  const [error, setError] = useState('');
  const [selected, setSelected] = useState<readonly LocalAssetItem[]>([]);

  const closed = useRef<AbortController>(null);
  useEffect(() => {
    const controller = new AbortController();
    closed.current = controller;
    return () => controller.abort();
  }, []);

  const list = async () => {
    if (!globalThis.orvanta) return setError('当前环境无法读取本地资产库');
    setListing(true);
    setError('');
    await pages.show(offered);
    setTotal(pages.getState().total);
    setListing(false);
  };

  const choose = async (chosen: LocalAssetItem[]) => {
    const signal = closed.current?.signal;
    const [first] = chosen;
    if (reading !== undefined || !signal || !first) return;
    setReading(first.id);
    setError('');
    try {
      const handOver = await take(chosen, signal);
      if (signal.aborted) return;
      handOver();
      onClose();
    } catch (failure) {
      if (!signal.aborted) setError(failureMessage(failure, '读取本地图片失败').text);
    }
    if (!signal.aborted) setReading(undefined);
  };

  const isSelected = (item: LocalAssetItem) => selected.some(({ id }) => id === item.id);
  const press = (item: LocalAssetItem) => {
    if (!multiple) void choose([item]);
    else if (isSelected(item)) setSelected(selected.filter(({ id }) => id !== item.id));
    else if (selected.length >= maxSelections) return setError(`本次最多选择 ${maxSelections} 张图片`);
    else setSelected([...selected, item]);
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
    error: error || listError,
    total,
    /** The search text that produced `items`. */
    searched: filter?.search ?? '',
    selected,
    isSelected,
    list,
    search: (search: string) => void pages.show({ ...offered, search }),
    loadMore: pages.loadMore,
    press,
    reset,
    confirm: () => choose([...selected]),
  };
}
