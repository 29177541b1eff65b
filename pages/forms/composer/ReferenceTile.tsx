/*
 * Draws one picture of the composer with buttons to insert, preview and delete it, and turns
 * pointer, focus, key and drag events into calls of its props. It keeps no state: the parent
 * decides what each call does, and leaves out a callback to switch that action off. Drag handlers
 * and the look of a drag arrive together in `drag`.
 */
import { AtSign, Eye, GripVertical, X } from 'lucide-react';
import type { DragEventHandler, KeyboardEvent } from 'react';
import { Button, type ButtonProps } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { onFirstClick } from '../../ui/onFirstClick';
import { ToolbarItem } from '../../ui/Toolbar';
import type { ComposerImageRef } from './ComposerImageRef';
import { ReferencePicture } from './ReferencePicture';
import styles from './ReferenceTile.module.css';

/**
 * Shared by the grip's title here and the strip's hover preview, so both say the same.
 */
export const DRAG_HINT = '拖动调整图片顺序';

export interface TileDrag {
  /**
   * Also the key of the tile's class in the style sheet.
   */
  state: 'dragged' | 'target' | 'resting';
  onDragStart: DragEventHandler;
  onDragOver: DragEventHandler;
  onDrop: DragEventHandler;
  onDragEnd: DragEventHandler;
}

interface ReferenceTileProps {
  image: ComposerImageRef;
  /** "@商品图1" under the picture. */
  captioned: boolean;
  onInsert: () => void;
  onPreview: () => void;
  /** None while the list can't be changed. */
  onDelete: (() => void) | undefined;
  /** One place to the left or right, by Alt and an arrow key. */
  onShift: ((step: -1 | 1) => void) | undefined;
  /**
   * Without it the tile can't be dragged, shows no grip and counts as resting.
   */
  drag: TileDrag | undefined;
  /** Called on hover or focus. */
  onLook: () => void;
}

/** A composer picture with its actions. */
export function ReferenceTile(props: ReferenceTileProps) {
  const { image, captioned, onInsert, onPreview, onDelete, onShift, drag, onLook } = props;
  // Key presses bubble up from the tile's buttons, so the shortcut works whichever of them has the
  // focus.
  const shift = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key] as -1 | 1 | undefined;
    // Arrows without Alt pass through untouched, as do other keys, for which the lookup gives
    // undefined.
    if (!onShift || !event.altKey || !step) return;
    // Alt with an arrow key goes back or forward in the history of some browsers.
    event.preventDefault();
    onShift(step);
  };
  // `state` is split off because the rest is spread on the div, where it would end up as an
  // attribute.
  const { state, ...dragging } = drag ?? { state: 'resting' };
  // Focus bubbles in React, so `event.target` is the focused button. The `:focus-visible` test
  // keeps focus from a mouse click from bringing back the hover card that the click has just
  // closed.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be dragged whole
    <div
      role="group"
      aria-label={image.label}
      className={classNames(styles.tile, styles[state])}
      draggable={Boolean(drag)}
      onKeyDown={shift}
      onPointerEnter={onLook}
      onFocus={(event) => event.target.matches(':focus-visible') && onLook()}
      {...dragging}
    >
      <div className={styles.face}>
        <ReferencePicture image={image} ratio="1" className={styles.picture} />
        {drag && (
          <span className={styles.grip} title={DRAG_HINT}>
            <GripVertical aria-hidden />
          </span>
        )}
        <span className={styles.actions}>
          <TileButton
            icon={AtSign}
            tooltip="插入提示词"
            aria-label={`引用${image.label}`}
            aria-keyshortcuts={onShift && 'Alt+ArrowLeft Alt+ArrowRight'}
            onClick={onInsert}
          />
          <TileButton icon={Eye} tooltip="预览" aria-label={`预览${image.label}`} onClick={onPreview} />
        </span>
        <TileButton
          icon={X}
          tooltip="删除"
          aria-label={`删除${image.label}`}
          disabled={!onDelete}
          onClick={onFirstClick(() => onDelete?.())}
          className={styles.delete}
        />
      </div>
      {captioned && <span className={styles.caption}>@{image.label}</span>}
    </div>
  );
}

/**
 * The spread comes first, so a caller can't override `look` or `tooltipSide`, while its class is
 * added to the shared one.
 */
function TileButton(button: ButtonProps) {
  return (
    <ToolbarItem>
      <Button
        {...button}
        look="quiet"
        tooltipSide="bottom"
        className={classNames(styles.action, button.className)}
      />
    </ToolbarItem>
  );
}
