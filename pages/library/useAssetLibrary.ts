import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import { makeScopeGuard } from '../api/makeScopeGuard';
import { useTaskStoreChanges } from '../tasks/useTaskStoreChanges';
import { filterAssets } from './filterAssets';
import { generatedAssetsFromTasks, mergeAssetLists } from './generatedAssets';
import { libraryFailureText } from './libraryFailureText';
import {
  importIntoAssetLibrary,
  type LocalAssetItem,
  loadLocalAssets,
  removeLocalAsset,
} from './localAssets';

/** This computer's library together with the account's results. Answers for an account that has left are dropped. */
export function useAssetLibrary() {
  const [isCurrentAccount] = useState(makeScopeGuard);
  const [library, setLibrary] = useState<{ items: LocalAssetItem[]; root: string }>({ items: [], root: '' });
  const [loading, setLoading] = useState(true);
  const [importing, setImporting] = useState(false);
  const [error, setError] = useState('');

  const [query, setQuery] = useState('');
  const [kind, setKind] = useState('all');
  const [source, setSource] = useState('all');

  /** Only the last one that was asked for may answer; leaving the page counts as one. */
  const listing = useRef(0);
  const refresh = async () => {
    if (!isCurrentAccount()) return;
    const turn = ++listing.current;
    const isLast = () => turn === listing.current && isCurrentAccount();
    setLoading(true);
    setError('');
    try {
      const loaded = await loadLocalAssets();
      if (isLast()) setLibrary(loaded);
    } catch (failure) {
      if (isLast()) setError(libraryFailureText(failure, '读取本地资产库失败'));
    }
    if (isLast()) setLoading(false);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => {
    void refresh();
    return () => {
      listing.current++;
    };
  }, []);

  const importAssets = async () => {
    if (!isCurrentAccount()) return;
    setImporting(true);
    setError('');
    try {
      const { canceled, errors } = await importIntoAssetLibrary();
      if (!canceled) await refresh();
      // After the refresh, which begins with a clean slate.
      const failures = errors.map((text) => libraryFailureText(text, '导入失败'));
      if (isCurrentAccount() && failures.length > 0) setError(failures.join('；'));
    } catch (failure) {
      if (isCurrentAccount()) setError(libraryFailureText(failure, '导入资产失败'));
    }
    setImporting(false);
  };

  const removeAsset = async ({ id, filePath }: LocalAssetItem) => {
    if (!isCurrentAccount()) return;
    if (!filePath) return setError('生成任务快照暂不能删除，请在对应任务中管理结果。');
    setError('');
    const answer = await removeLocalAsset(id);
    if (answer.ok) await refresh();
    else if (isCurrentAccount()) setError(libraryFailureText(answer.error, '删除资产失败'));
  };

  const [taskChanges] = useTaskStoreChanges();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the tasks are read anew after a change
  const generated = useMemo(() => (isCurrentAccount() ? generatedAssetsFromTasks() : []), [taskChanges]);
  const all = useMemo(() => mergeAssetLists(library.items, generated), [library, generated]);
  // Typing goes on while a large library is searched.
  const words = useDeferredValue(query);
  const assets = useMemo(() => filterAssets(all, { query: words, kind, source }), [all, words, kind, source]);

  return {
    assets,
    ...{ query, setQuery, kind, setKind, source, setSource },
    ...{ root: library.root, error, loading, importing },
    ...{ importAssets, removeAsset, refresh },
  };
}
