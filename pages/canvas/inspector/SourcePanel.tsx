import { FolderOpen, Upload } from 'lucide-react';
import { Button } from '../../ui/Button';
import styles from './NodeInspector.module.css';

interface SourcePanelProps {
  isVideo: boolean;
  onUpload(): void;
  onPickAsset(): void;
  onGenerate(): void;
}

/** Shown in place of the inspector under a node that has no media yet. */
export function SourcePanel({ isVideo, onUpload, onPickAsset, onGenerate }: SourcePanelProps) {
  return (
    <fieldset className={styles.panel} aria-label="添加素材" data-area="form">
      <div className={styles.invitation}>
        <b>先放入素材</b>
        <p>{isVideo ? '上传视频，或从资产库选择' : '上传图片，或从资产库选择'}</p>
      </div>
      <div className={styles.row}>
        <Button icon={Upload} onClick={onUpload}>
          从本地上传
        </Button>
        <Button icon={FolderOpen} onClick={onPickAsset}>
          从资产库选择
        </Button>
        <Button look="quiet" className={styles.end} onClick={onGenerate}>
          {isVideo ? '直接生成视频' : '直接生成图片'}
        </Button>
      </div>
    </fieldset>
  );
}
