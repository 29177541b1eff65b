import { useEffect, useMemo, useState } from 'react';
import { failureMessage } from '../../contracts/errors/failureMessage';
import { makeScopeGuard } from '../base/makeScopeGuard';
import { useShown } from '../base/shown';
import { useSelector } from '../base/useSelector';
import { useTasks } from '../tasks/records/useTasks';
import { AssetPages } from './AssetPages';
import { filterAssets } from './filterAssets';
import { generatedAssetsFromTask, mergeAssetLists } from './generatedAssets';
import { importIntoAssetLibrary, type LocalAssetItem, openAsset, removeLocalAsset } from './localAssets';

const EVERYTHING = { search: '', kind: 'all', source: 'all' };

/** This computer's library, followed by the account's results. Answers for an account that has left are dropped. */
export function useAssetLibrary(firstKind = 'all') {
  const [isCurrentAccount] = useState(makeScopeGuard);
  const [pages] = useState(() => new AssetPages());
  const { filter: listedFilter, items, total, hasMore, root, notice, error: listError } = useSelector(pages);
  const [filter, setFilter] = useState({ ...EVERYTHING, kind: firstKind });
  const [refreshing, setRefreshing] = useState(false);
  const [importing, setImporting] = useState(false);
  const [error, setError] = useState('');

  // Other pages add to the library, so it is read again whenever this one is shown.
  const shown = useShown();
  useEffect(() => {
    if (shown) void pages.show(filter);
  }, [pages, filter, shown]);

  const refresh = async () => {
    if (!isCurrentAccount()) return;
    setRefreshing(true);
    setError('');
    await pages.reload();
    setRefreshing(false);
  };

  const importAssets = async () => {
    if (!isCurrentAccount()) return;
    setImporting(true);
    setError('');
    try {
      const { items: imported, canceled, errors } = await importIntoAssetLibrary();
      // Imported assets are shown, unless the user looks for something else by now.
      if (filterAssets(imported, filter).length < imported.length)
        setFilter((current) => (current === filter ? EVERYTHING : current));
      if (!canceled) await refresh();
      // After the refresh, which clears the error.
      if (isCurrentAccount() && errors.length > 0) setError(importFailures(errors));
    } catch (failure) {
      if (isCurrentAccount()) setError(failureMessage(failure, '导入资产失败').text);
    }
    setImporting(false);
  };

  const open = async (item: LocalAssetItem) => {
    setError('');
    // Its file may have been moved or deleted.
    await openAsset(item).catch((failure) => setError(failureMessage(failure, '打开资产失败').text));
  };
  const removeAsset = async ({ id, filePath }: LocalAssetItem) => {
    if (!isCurrentAccount()) return;
    if (!filePath) return setError('生成任务快照暂不能删除，请在对应任务中管理结果。');
    setError('');
    const answer = await removeLocalAsset(id);
    if (answer.ok) await refresh();
    else if (isCurrentAccount()) setError(failureMessage(answer.error, '删除资产失败').text);
  };

  const loading = refreshing || (!listedFilter && !listError);
  const withResults = useTasks((tasks) =>
    isCurrentAccount() ? tasks.filter((task) => task.resultImages) : [],
  );
  const generated = useMemo(
    () =>
      filterAssets(mergeAssetLists([], withResults.flatMap(generatedAssetsFromTask)), listedFilter ?? filter),
    [withResults, listedFilter, filter],
  );
  const isComplete = listedFilter ? !hasMore : !loading;
  const assets = useMemo(
    () => (isComplete ? [...items, ...generated] : items),
    [isComplete, items, generated],
  );

  return {
    assets,
    isComplete,
    /** The account's results, which are at the end of `assets` once all pages are listed. */
    results: generated,
    /** Unknown until the host has answered. */
    total: listedFilter ? total + generated.length : undefined,
    filter,
    changeFilter: (changes: Partial<typeof EVERYTHING>) => setFilter({ ...filter, ...changes }),
    /** Names the filter of `assets`, which follows `filter` once the host has answered. */
    view: JSON.stringify(listedFilter),
    isFiltered: Boolean(filter.search.trim()) || filter.kind !== 'all' || filter.source !== 'all',
    showAll: () => setFilter(EVERYTHING),
    root,
    error: error || listError,
    notice,
    loading,
    importing,
    loadMore: pages.loadMore,
    importAssets,
    open,
    removeAsset,
    refresh,
  };
}

/** Many files can fail for one reason, which is listed once. */
function importFailures(errors: readonly string[]): string {
  const counts = new Map<string, number>();
  for (const error of errors) {
    const text = failureMessage(error, '导入失败').text;
    counts.set(text, (counts.get(text) ?? 0) + 1);
  }
  return [...counts].map(([text, count]) => (count > 1 ? `${text}（${count} 个文件）` : text)).join('；');
}
