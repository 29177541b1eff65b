import { Dialog } from '../../ui/Dialog';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import styles from './MediaPreviewDialog.module.css';

interface MediaPreviewDialogProps {
  url: string;
  /** "video" plays it; anything else shows a picture. */
  kind: string;
  onClose(): void;
}

const TITLE = '预览大图';

export function MediaPreviewDialog({ url, kind, onClose }: MediaPreviewDialogProps) {
  if (kind !== 'video')
    return (
      <ImagePreviewDialog
        label={TITLE}
        title={TITLE}
        images={[url]}
        index={0}
        onIndexChange={() => {}}
        onClose={onClose}
      />
    );
  return (
    <Dialog title={TITLE} closeLabel="关闭预览" width={880} onClose={onClose}>
      {/* biome-ignore lint/a11y/useMediaCaption: generated videos have no captions */}
      <video className={styles.video} src={url} controls autoPlay />
    </Dialog>
  );
}
