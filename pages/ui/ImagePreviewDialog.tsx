import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import type { KeyboardEvent, ReactNode } from 'react';
import { Button } from './Button';
import dialog from './Dialog.module.css';
import { IconButton } from './IconButton';
import styles from './ImagePreviewDialog.module.css';
import { Picture } from './Picture';
import { useTheme } from './Theme';
import { useFocusReturn } from './useFocusReturn';

interface ImagePreviewDialogProps {
  /** The accessible name, such as "生成结果预览". */
  label: string;
  title: string;
  images: readonly string[];
  /** From 0. The dialog is closed while there is no image at this index. */
  index: number | null;
  onIndexChange: (index: number) => void;
  onClose: () => void;
  closeLabel?: string;
  /** The alternative text of the image at an index. */
  imageText?: (index: number) => string;
  /** Details shown beside the picture. */
  aside?: ReactNode;
  /** More buttons, after those for the previous and next image. */
  children?: ReactNode;
}

/** Shows one of several images as large as possible. The arrow keys show the others. */
export function ImagePreviewDialog({
  label,
  title,
  images,
  index,
  onIndexChange,
  onClose,
  closeLabel = '关闭预览',
  imageText = (at) => `${title} 第 ${at + 1} 张`,
  aside,
  children,
}: ImagePreviewDialogProps) {
  const theme = useTheme();
  const focusReturn = useFocusReturn();
  const image = index === null ? undefined : images[index];
  if (index === null || !image) return null;
  const move = (to: number) => {
    if (images[to]) onIndexChange(to);
  };
  const steer = (event: KeyboardEvent) => {
    if (event.key === 'ArrowLeft') move(index - 1);
    if (event.key === 'ArrowRight') move(index + 1);
  };
  return (
    <Radix.Root open onOpenChange={(next) => !next && onClose()}>
      <Radix.Portal>
        <Radix.Overlay className={dialog.veil} data-theme={theme}>
          <Radix.Content
            {...focusReturn}
            onOpenAutoFocus={(event) => {
              focusReturn.onOpenAutoFocus();
              // Focus the dialog itself: a focused button would show its tooltip, which consumes the first Escape.
              event.preventDefault();
              if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
            }}
            className={styles.preview}
            aria-label={label}
            aria-labelledby={undefined}
            aria-describedby={undefined}
            onKeyDown={steer}
          >
            <div className={styles.head}>
              <Radix.Title>
                {title}
                {images.length > 1 && ` · ${index + 1}/${images.length}`}
              </Radix.Title>
              <IconButton icon={X} label={closeLabel} onClick={onClose} />
            </div>
            <div className={styles.middle}>
              <div className={styles.stage}>
                <Picture src={image} alt={imageText(index)} className={styles.picture} />
                {(images.length > 1 || children) && (
                  <div className={styles.foot}>
                    {images.length > 1 && (
                      <>
                        <Button disabled={index === 0} onClick={() => move(index - 1)}>
                          上一张
                        </Button>
                        <Button disabled={index === images.length - 1} onClick={() => move(index + 1)}>
                          下一张
                        </Button>
                      </>
                    )}
                    {children}
                  </div>
                )}
              </div>
              {aside && <aside className={styles.aside}>{aside}</aside>}
            </div>
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  );
}
