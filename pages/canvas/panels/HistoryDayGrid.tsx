import { useSelector } from '../../base/useSelector';
import type { LocalAssetItem } from '../../library/localAssets';
import { Button } from '../../ui/Button';
import { Checkbox } from '../../ui/Checkbox';
import { AssetThumbnail, AssetToggle, assetThumbnailUrl } from './AssetThumbnail';
import type { HistoryBatch } from './createHistoryBatch';
import styles from './HistoryDayGrid.module.css';
import type { HistoryDay } from './historyDays';

interface HistoryDayGridProps extends HistoryDay {
  columns: number;
  batch: HistoryBatch;
  locked: boolean;
  onView: (asset: LocalAssetItem) => void;
}

/** One day of the history. In batch mode its heading selects the whole day, also what is not loaded yet. */
export function HistoryDayGrid({
  day,
  assets,
  visible,
  columns,
  batch,
  locked,
  onView,
}: HistoryDayGridProps) {
  const { batchMode, selectedIds } = useSelector(batch);
  const selectedCount = assets.filter(({ id }) => selectedIds.has(id)).length;
  const action = (label: string, onClick: () => void) => (
    <Button look="quiet" size="small" disabled={locked} onClick={onClick}>
      {label}
    </Button>
  );

  return (
    <div>
      <h3 className={styles.day}>
        {batchMode ? (
          <Checkbox
            ref={(input) => {
              if (input) input.indeterminate = selectedCount > 0 && selectedCount < assets.length;
            }}
            aria-label={`选择 ${day} 的全部资产`}
            checked={selectedCount === assets.length}
            disabled={locked}
            onChange={() => batch.toggle(assets)}
          >
            {day}
          </Checkbox>
        ) : (
          day
        )}
      </h3>
      <ul className={styles.cells} style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}>
        {visible.map((asset) => {
          const selected = selectedIds.has(asset.id);
          const thumbnail = <AssetThumbnail asset={asset} alt={asset.name} fallback="无预览" />;
          return (
            <li key={asset.id} className={styles.cell}>
              {batchMode ? (
                <AssetToggle
                  aria-label={`${selected ? '取消选择' : '选择'} ${asset.name}`}
                  aria-pressed={selected}
                  disabled={locked}
                  onClick={() => batch.toggle([asset])}
                >
                  {thumbnail}
                </AssetToggle>
              ) : (
                <>
                  {thumbnail}
                  <div className={styles.actions}>
                    {assetThumbnailUrl(asset) && action('查看', () => onView(asset))}
                    {action('使用', () => batch.run('use', [asset]))}
                    {action('下载', () => batch.run('download', [asset]))}
                  </div>
                </>
              )}
            </li>
          );
        })}
      </ul>
    </div>
  );
}
