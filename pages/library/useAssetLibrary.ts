import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import { makeScopeGuard } from '../base/makeScopeGuard';
import { useSelector } from '../base/useSelector';
import { useTasks } from '../tasks/records/useTasks';
import { filterAssets } from './filterAssets';
import { generatedAssetsFromTask, mergeAssetLists } from './generatedAssets';
import { libraryFailureText } from './libraryFailureText';
import { importIntoAssetLibrary, type LocalAssetItem, removeLocalAsset } from './localAssets';
import { changeLibrary, libraryStore, readLibrary } from './sharedLibrary';

/** The host reads a large library and draws pictures in turn: those in sight come first. */
const FIRST_PICTURES_MS = 1000;

/** This computer's library together with the account's results. Answers for an account that has left are dropped. */
export function useAssetLibrary() {
  const [isCurrentAccount] = useState(makeScopeGuard);
  const library = useSelector(libraryStore);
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
      await readLibrary();
    } catch (failure) {
      if (isLast()) setError(libraryFailureText(failure, '读取本地资产库失败'));
    }
    if (isLast()) setLoading(false);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => {
    const hasPictures = library.isPart && library.items.length > 0;
    const timer = setTimeout(refresh, hasPictures ? FIRST_PICTURES_MS : 0);
    return () => {
      clearTimeout(timer);
      listing.current++;
    };
  }, []);

  const importAssets = async () => {
    if (!isCurrentAccount()) return;
    setImporting(true);
    setError('');
    try {
      const { canceled, errors, items } = await importIntoAssetLibrary();
      if (!canceled) {
        const ids = new Set(items.map(({ id }) => id));
        changeLibrary((known) => [...items, ...known.filter(({ id }) => !ids.has(id))]);
        await refresh();
      }
      // After the refresh, which begins with a clean slate.
      if (isCurrentAccount() && errors.length > 0) setError(importFailures(errors));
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
    if (answer.ok) {
      changeLibrary((known) => known.filter((item) => item.id !== id));
      await refresh();
    } else if (isCurrentAccount()) setError(libraryFailureText(answer.error, '删除资产失败'));
  };

  const withResults = useTasks((tasks) =>
    isCurrentAccount() ? tasks.filter((task) => task.resultImages) : [],
  );
  const generated = useMemo(() => withResults.flatMap(generatedAssetsFromTask), [withResults]);
  /** Only what it began with the last time is known yet. */
  const isPart = library.isPart && loading;
  const all = useMemo(
    () => (isPart ? library.items : mergeAssetLists(library.items, generated)),
    [library, generated, isPart],
  );
  // Typing goes on while a large library is searched.
  const words = useDeferredValue(query);
  const isFiltered = Boolean(words.trim()) || kind !== 'all' || source !== 'all';
  const assets = useMemo(() => {
    // What the first few don't hold may be among the others.
    if (isPart && isFiltered) return [];
    return filterAssets(all, { query: words, kind, source });
  }, [all, words, kind, source, isFiltered, isPart]);

  return {
    assets,
    ...{ query, setQuery, kind, setKind, source, setSource },
    isFiltered,
    showAll() {
      setQuery('');
      setKind('all');
      setSource('all');
    },
    isPart,
    ...{ root: library.root, error, loading, importing },
    ...{ importAssets, removeAsset, refresh },
  };
}

/** Many files can fail for one reason, which is said once. */
function importFailures(errors: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const error of errors) {
    const text = libraryFailureText(error, '导入失败');
    counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  return [...counts].map(([text, count]) => (count > 1 ? `${text}（${count} 个文件）` : text)).join('；');
}
