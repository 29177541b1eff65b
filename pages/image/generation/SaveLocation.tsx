import { SAVE_AGAIN_HINT } from '../../tasks/saving/saveResults';
import { Button } from '../../ui/Button';
import { FolderPath } from '../../ui/FolderPath';
import styles from './SaveLocation.module.css';

interface SaveLocationProps {
  folder: string;
  onChoose: () => void;
  /** Whether the selected task has pictures that can be saved here. */
  canSave: boolean;
  isSaving: boolean;
  onSave: () => void;
  /** Shows the files of the selected task, once they are there. */
  onOpen?: () => void;
  /** Whether they are in another folder than the next ones will be. */
  isElsewhere: boolean;
}

/** The output folder, with a button to save the selected pictures again. */
export function SaveLocation({
  folder,
  onChoose,
  canSave,
  isSaving,
  onSave,
  onOpen,
  isElsewhere,
}: SaveLocationProps) {
  return (
    <div className={styles.location}>
      <div className={styles.caption}>
        <p>保存位置</p>
        <span>{onOpen && !isSaving && (isElsewhere ? '所选图片已存到其他目录' : '已自动保存')}</span>
        {onOpen && (
          <Button look="quiet" size="small" onClick={onOpen}>
            打开目录
          </Button>
        )}
      </div>
      <FolderPath path={folder} placeholder="请选择保存目录" />
      <Button aria-label="选择图片保存位置" onClick={onChoose}>
        选择
      </Button>
      <Button
        disabled={!canSave && '暂无可保存图片'}
        tooltip={onOpen && SAVE_AGAIN_HINT}
        busy={isSaving}
        busyText="保存中"
        onClick={onSave}
      >
        保存结果
      </Button>
    </div>
  );
}
