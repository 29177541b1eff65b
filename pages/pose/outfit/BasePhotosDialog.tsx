import { Plus, X } from 'lucide-react';
import { useRef } from 'react';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { IconButton } from '../../ui/IconButton';
import { onFirstClick } from '../../ui/onFirstClick';
import { Picture } from '../../ui/Picture';
import { Ring } from '../../ui/Ring';
import { materialTitle } from '../imageMaterials';
import styles from './BasePhotosDialog.module.css';
import { maskedBase, type OutfitState } from './OutfitState';

interface BasePhotosDialogProps {
  state: OutfitState;
  disabled: boolean;
  onAdd: () => void;
  onRemove: (id: string) => void;
  onEditMask: (id: string) => void;
  onClose: () => void;
}

/** Shown in place of a photo that needs a mask and has none. */
function MaskStatus({ state, id }: { state: OutfitState; id: string }) {
  if (state.missingFace) return '请重新选择指定脸';
  if (state.masks[id] === 'failed') return '请框选脸部';
  return (
    <>
      <Ring small />
      正在本机打码…
    </>
  );
}

/** The base photos as they would be uploaded: with a face chosen, masked. */
export function BasePhotosDialog({
  state,
  disabled,
  onAdd,
  onRemove,
  onEditMask,
  onClose,
}: BasePhotosDialogProps) {
  const needsMasks = Boolean(state.face ?? state.missingFace);
  const addButton = useRef<HTMLButtonElement>(null);
  return (
    <Dialog
      title="换装底图"
      description={`已选 ${state.models.length} 张`}
      closeLabel="关闭底图管理"
      width={760}
      // The first control removes a photo.
      initialFocus={addButton}
      onClose={onClose}
      footer={
        <Button ref={addButton} icon={Plus} disabled={disabled} onClick={onAdd}>
          添加底图
        </Button>
      }
    >
      <section className={styles.grid} aria-label="模特素材">
        {state.models.map(({ id, name, asset }, index) => {
          const mask = maskedBase(state, id);
          const src = needsMasks ? mask?.previewUrl : asset.thumbnailUrl;
          return (
            <div key={id} className={styles.card} data-material-id={id}>
              <Picture src={src} alt={`模特 ${index + 1}：${name}`} ratio="3 / 4" whole={Boolean(src)} lazy>
                {needsMasks && !mask && (
                  <span className={styles.status}>
                    <MaskStatus state={state} id={id} />
                  </span>
                )}
                <span className={styles.position}>{twoDigits(index + 1)}</span>
              </Picture>
              <IconButton
                className={styles.remove}
                icon={X}
                size="small"
                look="plain"
                label={`移除模特 ${name}`}
                disabled={disabled}
                onClick={onFirstClick(() => onRemove(id))}
              />
              <span className={styles.name} title={name}>
                {materialTitle(name)}
              </span>
              {needsMasks && (
                <Button size="small" wide disabled={disabled || !state.face} onClick={() => onEditMask(id)}>
                  {mask && !mask.needsReview ? '已打码 · 调整' : '手动框脸'}
                </Button>
              )}
            </div>
          );
        })}
      </section>
    </Dialog>
  );
}
