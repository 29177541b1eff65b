import { notePress } from '../../base/pressSeries';
import { Button } from '../../ui/Button';
import { Collapsible } from '../../ui/Collapsible';
import { onFirstClick } from '../../ui/onFirstClick';
import { Picture } from '../../ui/Picture';
import { posePreparationLabel, posePreparationPhase } from '../mannequin/MannequinPreparation';
import type { MannequinRuntimeSnapshot, PoseMannequinRuntime } from '../mannequin/PoseMannequinRuntime';
import styles from './PoseGenerationPage.module.css';

interface PoseConversionsProps {
  runtime: PoseMannequinRuntime;
  snapshot: MannequinRuntimeSnapshot;
  readyIds: readonly string[];
  photos: readonly { assetId: string; previewUrl?: string }[];
}

/** The runtime reports its failures in its notice. */
export const ignoreFailure = (operation: Promise<unknown>): void => void operation.catch(() => {});

/** Uploaded photos that are not usable poses yet. */
export function PoseConversions({ runtime, snapshot, readyIds, photos }: PoseConversionsProps) {
  const entries = snapshot.entries.filter(
    (entry) => entry.phase === 'confirming' || !readyIds.includes(entry.referenceAssetId),
  );
  const waiting = photos.filter(({ assetId }) => !readyIds.includes(assetId));
  const rows = [
    ...new Set([...waiting.map(({ assetId }) => assetId), ...entries.map((entry) => entry.referenceAssetId)]),
  ].map((assetId) => {
    const entry = entries.find(({ referenceAssetId }) => referenceAssetId === assetId);
    const phase = entry && posePreparationPhase(entry);
    const status = snapshot.statuses[assetId] ?? phase;
    return {
      assetId,
      entry,
      status,
      canConfirm: phase === 'ready' && status === 'ready',
      photo: waiting.find((photo) => photo.assetId === assetId),
    };
  });
  if (rows.length === 0) return null;
  const ready = rows.filter(({ canConfirm }) => canConfirm).length;
  const action = (label: string, run: () => Promise<unknown>) => (
    <Button
      size="small"
      disabled={snapshot.processing}
      onClickCapture={notePress}
      // The next photo takes the place of a converted one, and costs points too.
      onClick={onFirstClick(() => ignoreFailure(run()))}
    >
      {label}
    </Button>
  );
  return (
    <Collapsible
      title="原图与转换记录"
      summary={`${waiting.length} 张原图${ready ? ` · ${ready} 项可确认入库` : ''}`}
    >
      <div className={styles.stack}>
        <div className={styles.row}>
          <p className={styles.note}>可用于生图的姿势显示在上方列表。</p>
          {entries.length > 0 && action('刷新处理状态', () => runtime.recover())}
        </div>
        {rows.map(({ assetId, entry, status, canConfirm, photo }) => (
          <div key={assetId} className={styles.row}>
            <div className={styles.row}>
              <span className={styles.dropSlot}>
                {photo ? (
                  <Picture
                    className={styles.thumbnail}
                    ratio="1"
                    src={photo.previewUrl}
                    alt="待转换的姿势原图"
                  />
                ) : (
                  '原图'
                )}
              </span>
              <span>{posePreparationLabel(status)}</span>
            </div>
            {entry
              ? canConfirm && action('确认入库', () => runtime.confirm(entry.clientRequestId))
              : action(status === 'failed' ? '重试转换' : '处理原图', () => runtime.convert(assetId))}
          </div>
        ))}
      </div>
    </Collapsible>
  );
}
