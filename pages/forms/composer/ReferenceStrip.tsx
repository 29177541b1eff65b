/*
 * Shows the add button with either a text for the empty list or one tile per picture, and two
 * closer views of a picture. The list belongs to the parent: moves, insertions and deletions go
 * out through callbacks, and a new order comes back as `images`. The state here is the picture in
 * the hover card and the one in the dialog. Tiles set them through `onLook` and `onPreview`; a
 * click or the start of a drag in the toolbar clears the first.
 */
import { Plus } from 'lucide-react';
import { memo, useRef, useState } from 'react';
import { Button } from '../../ui/Button';
import { HoverCard } from '../../ui/HoverCard';
import { ImagePreviewDialog } from '../../ui/ImagePreviewDialog';
import { Toolbar, ToolbarItem } from '../../ui/Toolbar';
import type { ComposerImageRef } from './ComposerImageRef';
import { ReferenceHoverPreview } from './ReferenceHoverPreview';
import styles from './ReferenceStrip.module.css';
import { DRAG_HINT, ReferenceTile } from './ReferenceTile';
import { useTileDrag } from './useTileDrag';
import { useTileFocus } from './useTileFocus';

interface ReferenceStripProps {
  /**
   * The ids must be unique: they are the React keys, and moves name pictures by them.
   */
  images: readonly ComposerImageRef[];
  /** Shown beside the button while there is no picture. */
  emptyText: string;
  emptyNote?: string;
  addText: string;
  /** The accessible name of the button. */
  addName: string;
  /**
   * Used once there is a picture, when `emptyText` no longer stands beside the button.
   */
  addTooltip?: string;
  addDisabled: boolean | string;
  /** "@商品图1" under each picture. */
  captioned: boolean;
  /**
   * When false, tiles get neither drag handlers nor the Alt+arrow shortcut, and the hover card has
   * no hint.
   */
  reorderable: boolean;
  onAdd: () => void;
  onMove: (id: string, targetId: string) => void;
  onInsert: (image: ComposerImageRef) => void;
  /** None while the list can't be changed. */
  onDelete: ((image: ComposerImageRef) => void) | undefined;
}

/** The add button and the composer's pictures. Memoised, so typing doesn't re-render it. */
export const ReferenceStrip = memo(function ReferenceStrip(props: ReferenceStripProps) {
  const { images, captioned, reorderable, onMove, onInsert, onDelete } = props;
  // Holds the picture itself and not its id, so an open dialog keeps its content when `images`
  // changes.
  const [previewed, setPreviewed] = useState<ComposerImageRef>();
  /** The picture under the pointer. */
  const [closer, setCloser] = useState<ComposerImageRef>();
  const dragOf = useTileDrag(onMove);
  const strip = useRef<HTMLDivElement>(null);
  const keepFocus = useTileFocus(strip, images);

  // A step past either end finds no neighbour and does nothing: with three pictures, index 2 and
  // step 1 read `images[3]`.
  const shift = (index: number, step: -1 | 1) => {
    const [image, neighbour] = [images[index], images[index + step]];
    if (!image || !neighbour) return;
    // The index belongs to the list as it is now, so this comes before the move.
    keepFocus(index);
    onMove(image.id, neighbour.id);
  };

  // The click is handled in the capture phase, so the hover card goes before the pressed button's
  // own handler runs, such as the one that opens the dialog.
  return (
    <>
      <HoverCard
        content={closer && <ReferenceHoverPreview image={closer} hint={reorderable ? DRAG_HINT : ''} />}
      >
        <Toolbar
          ref={strip}
          label="参考图"
          className={styles.strip}
          onClickCapture={() => setCloser(undefined)}
          onDragStart={() => setCloser(undefined)}
        >
          <ToolbarItem>
            <Button
              className={styles.add}
              aria-label={props.addName}
              tooltip={images.length > 0 ? props.addTooltip : undefined}
              disabled={props.addDisabled}
              onClick={props.onAdd}
            >
              <Plus aria-hidden />
              <span className={styles.word} data-word={props.addText} />
            </Button>
          </ToolbarItem>
          {images.length === 0 && (
            <p className={styles.empty}>
              {props.emptyText}
              {props.emptyNote && <small>{props.emptyNote}</small>}
            </p>
          )}
          {images.map((image, index) => (
            <ReferenceTile
              key={image.id}
              image={image}
              captioned={captioned}
              drag={reorderable ? dragOf(image.id) : undefined}
              onShift={reorderable ? (step) => shift(index, step) : undefined}
              onInsert={() => onInsert(image)}
              onLook={() => setCloser(image)}
              onPreview={() => setPreviewed(image)}
              onDelete={
                onDelete &&
                (() => {
                  // The pressed button would vanish with its tile, so the focus is dealt with
                  // before the deletion is asked for.
                  keepFocus(index);
                  onDelete(image);
                })
              }
            />
          ))}
        </Toolbar>
      </HoverCard>
      {previewed && (
        <ImagePreviewDialog
          label="参考图预览"
          title={previewed.label}
          images={[previewed.url]}
          index={0}
          imageText={() => previewed.fileName}
          onIndexChange={() => {}}
          onClose={() => setPreviewed(undefined)}
        >
          <span className={styles.fileName}>{previewed.fileName}</span>
        </ImagePreviewDialog>
      )}
    </>
  );
});
