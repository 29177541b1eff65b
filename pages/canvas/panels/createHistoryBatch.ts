import { createStore } from 'zustand/vanilla';
import { beginWait } from '../../base/pressSeries';
import type { LocalAssetItem } from '../../library/localAssets';
import { canvasErrorMessage } from '../document/canvasProtocol';
import type { DownloadOutcome } from '../media/downloadNodeMedia';

export type BatchAction = 'use' | 'download';

/** Both stop applying results once `stillWanted` turns false. */
export interface HistoryActions {
  onUseAsset(asset: LocalAssetItem, stillWanted: () => boolean, isWaiting: () => boolean): Promise<unknown>;
  onDownloadAssets(assets: readonly LocalAssetItem[], stillWanted: () => boolean): Promise<DownloadOutcome>;
}

interface BatchState {
  batchMode: boolean;
  selectedIds: ReadonlySet<string>;
  running: { action: BatchAction; done: number; total: number } | null;
  message: string;
  failed: { action: BatchAction; assets: readonly LocalAssetItem[] } | null;
}

interface Failures {
  assets: readonly LocalAssetItem[];
  reason: string;
}

/** The history panel's selection and its batches. Failed items stay selected, so that a retry repeats only those. */
export function createHistoryBatch(actions: HistoryActions, isCurrent: () => boolean) {
  const idle = { selectedIds: new Set<string>(), message: '', failed: null };
  const store = createStore<BatchState>(() => ({ ...idle, batchMode: false, running: null }));

  function setSelected(assets: readonly LocalAssetItem[], selected: boolean) {
    const selectedIds = new Set(store.getState().selectedIds);
    for (const { id } of assets) selectedIds[selected ? 'add' : 'delete'](id);
    store.setState({ selectedIds });
  }

  async function placeEach(assets: readonly LocalAssetItem[]): Promise<Failures> {
    const failed: LocalAssetItem[] = [];
    let reason = '';
    const isWaiting = beginWait();
    for (const [index, asset] of assets.entries()) {
      if (!isCurrent()) break;
      try {
        await actions.onUseAsset(asset, isCurrent, isWaiting);
        setSelected([asset], false);
      } catch (error) {
        failed.push(asset);
        reason = canvasErrorMessage(error, '添加失败');
      }
      store.setState({ running: { action: 'use', done: index + 1, total: assets.length } });
    }
    return { assets: failed, reason };
  }

  async function download(assets: readonly LocalAssetItem[]): Promise<Failures> {
    const { canceled, failedAssetIds, message } = await actions.onDownloadAssets(assets, isCurrent);
    if (canceled) return { assets: [], reason: '' };
    setSelected(assets, false);
    return { assets: assets.filter(({ id }) => failedAssetIds.includes(id)), reason: message };
  }

  async function run(action: BatchAction, assets: readonly LocalAssetItem[]) {
    if (store.getState().running || !isCurrent() || assets.length === 0) return;
    store.setState({ running: { action, done: 0, total: assets.length }, message: '', failed: null });
    const failures = await (action === 'use' ? placeEach : download)(assets).catch((error) => ({
      assets,
      reason: canvasErrorMessage(error, '操作失败'),
    }));
    store.setState({ running: null });
    if (!isCurrent() || failures.assets.length === 0) return;
    setSelected(failures.assets, true);
    const summary = `${failures.assets.length} 项${action === 'use' ? '添加' : '下载'}失败`;
    store.setState({
      batchMode: true,
      failed: { action, assets: failures.assets },
      message: failures.reason ? `${summary}：${failures.reason}` : summary,
    });
  }

  return {
    getState: store.getState,
    subscribe: store.subscribe,
    run,
    clear: () => store.setState(idle),
    setBatchMode: (batchMode: boolean) => store.setState({ ...idle, batchMode }),

    /** Selects all the assets, or deselects them when all are selected. */
    toggle(assets: readonly LocalAssetItem[]) {
      const { selectedIds } = store.getState();
      store.setState({ message: '', failed: null });
      setSelected(assets, !assets.every(({ id }) => selectedIds.has(id)));
    },
  };
}

export type HistoryBatch = ReturnType<typeof createHistoryBatch>;
