import { useSelector } from '../../base/useSelector';
import type { LocalAssetItem } from '../../library/localAssets';
import { Button } from '../../ui/Button';
import { Ring } from '../../ui/Ring';
import type { HistoryBatch } from './createHistoryBatch';
import styles from './HistoryBatchBar.module.css';

interface HistoryBatchBarProps {
  batch: HistoryBatch;
  /** The assets of the open tab, in the order of the list. */
  assets: readonly LocalAssetItem[];
  locked: boolean;
}

/** The foot of the history panel: the progress of a batch, and the actions on the selection. */
export function HistoryBatchBar({ batch, assets, locked }: HistoryBatchBarProps) {
  const { batchMode, selectedIds, running } = useSelector(batch);
  const selected = assets.filter(({ id }) => selectedIds.has(id));
  const off = locked || selected.length === 0;
  return (
    <>
      {running && (
        <p className={styles.bar} role="status">
          <Ring small />
          <span>
            {running.action === 'use' ? '正在添加' : '正在下载'} {running.done}/{running.total}
          </span>
        </p>
      )}
      {batchMode && (
        <div className={styles.bar}>
          <span>已选 {selected.length} 项</span>
          <Button size="small" disabled={off} onClick={() => batch.run('use', selected)}>
            添加到画布
          </Button>
          <Button
            size="small"
            tooltip="下载所选资产"
            disabled={off}
            onClick={() => batch.run('download', selected)}
          >
            批量下载
          </Button>
          <Button look="quiet" size="small" disabled={locked} onClick={() => batch.setBatchMode(false)}>
            取消选择
          </Button>
        </div>
      )}
    </>
  );
}
