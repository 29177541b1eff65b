import { Button } from '../ui/Button';
import { FolderPath } from '../ui/FolderPath';
import styles from './SaveLocation.module.css';

interface SaveLocationProps {
  folder: string;
  onChoose: () => void;
  /** Whether the selected task has pictures that can be saved here. */
  canSave: boolean;
  isSaving: boolean;
  onSave: () => void;
}

/** Where new pictures go, and the selected ones once more. */
export function SaveLocation({ folder, onChoose, canSave, isSaving, onSave }: SaveLocationProps) {
  return (
    <div className={styles.location}>
      <p>保存位置</p>
      <FolderPath path={folder} placeholder="请选择保存目录" />
      <Button aria-label="选择图片保存位置" onClick={onChoose}>
        选择
      </Button>
      <Button disabled={!canSave && '暂无可保存图片'} busy={isSaving} busyText="保存中" onClick={onSave}>
        保存结果
      </Button>
    </div>
  );
}
