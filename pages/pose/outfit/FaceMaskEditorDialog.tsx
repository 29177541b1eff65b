/*
 * Keeps a list of face boxes and one `drag`, the box being drawn, which pointer and keyboard
 * share. A press or a first Enter sets the start corner, movement refreshes the draft, and a
 * release or second Enter passes the end point to `endAt`, which adds the box to the list. Points
 * and boxes are fractions of the photo from 0 to 1, so they don't depend on the size at which it
 * is shown. Nothing leaves the dialog until the list is applied, and it then closes only if
 * `onApply` succeeds.
 */
import { type KeyboardEvent, type PointerEvent, useState } from 'react';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { StatusLine } from '../../ui/StatusLine';
import type { FaceBox } from '../detection/faceBoxes';
import styles from './FaceMaskEditorDialog.module.css';

interface FaceMaskEditorDialogProps {
  /** The unmasked photo. */
  src: string;
  initial: readonly FaceBox[];
  onClose: () => void;
  onApply: (boxes: readonly FaceBox[]) => Promise<void>;
}

type Point = Pick<FaceBox, 'x' | 'y'>;

/** A smaller drag is a click. */
const MIN_BOX_SIZE = 0.005;

/** How far an arrow key moves the cross, as a fraction of the photo. */
const KEY_STEP = 0.02;
const ARROWS: Record<string, Point> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};
const KEYS_HINT = '方向键移动十字，按回车定下一角，再按回车完成框选。';

const clamp = (fraction: number) => Math.min(1, Math.max(0, fraction));

/**
 * Needs the event of the drawing area itself, because `currentTarget` supplies the rectangle to
 * measure against. With an area 400 pixels wide whose left edge is at 100, a `clientX` of 200
 * gives 0.25. A pointer beyond the edge is clamped to 0 or 1.
 */
function pointOf({ clientX, clientY, currentTarget }: PointerEvent): Point {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return { x: clamp((clientX - left) / width), y: clamp((clientY - top) / height) };
}

/**
 * The corners may come in any order: from (0.6, 0.5) to (0.2, 0.7) the box has x 0.2, y 0.5, w 0.4
 * and h 0.2, so width and height are never negative.
 */
const boxBetween = (a: Point, b: Point): FaceBox => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.abs(b.x - a.x),
  h: Math.abs(b.y - a.y),
});

/** Lets the user draw rectangles over the faces of a base photo. */
export function FaceMaskEditorDialog({ src, initial, onClose, onApply }: FaceMaskEditorDialogProps) {
  // `initial` is read on mount only; later changes of the prop don't touch the boxes being edited.
  const [boxes, setBoxes] = useState(initial);
  const [drag, setDrag] = useState<{ start: Point; draft?: FaceBox } | null>(null);
  const [cross, setCross] = useState<Point>({ x: 0.4, y: 0.1 });
  const [applying, setApplying] = useState(false);
  const [error, setError] = useState('');

  const begin = (event: PointerEvent) => {
    if (applying || !event.isPrimary || event.button !== 0) return;
    // Capture keeps moves and the release coming to this area when the pointer leaves it, so a box
    // can be drawn right up to the edge.
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ start: pointOf(event) });
  };
  const move = (event: PointerEvent) => {
    if (drag && event.isPrimary) setDrag({ ...drag, draft: boxBetween(drag.start, pointOf(event)) });
  };
  const endAt = (point: Point) => {
    if (!drag) return;
    const box = boxBetween(drag.start, point);
    setDrag(null);
    // Both sides must pass the minimum, so a click, a hairline, or two Enters without a step
    // between them add nothing.
    if (box.w > MIN_BOX_SIZE && box.h > MIN_BOX_SIZE) setBoxes([...boxes, box]);
  };
  const steer = (event: KeyboardEvent) => {
    const arrow = ARROWS[event.key];
    // Other keys, such as Tab, keep their default action, so the focus can still leave the area.
    if (applying || !(arrow || event.key === 'Enter')) return;
    event.preventDefault();
    if (!arrow) return drag ? endAt(cross) : setDrag({ start: cross });
    const next = { x: clamp(cross.x + arrow.x * KEY_STEP), y: clamp(cross.y + arrow.y * KEY_STEP) };
    setCross(next);
    // Uses `next` because `cross` still holds the old position until the next render.
    if (drag) setDrag({ ...drag, draft: boxBetween(drag.start, next) });
  };
  const dismiss = () => {
    // Escape ends the box being drawn before it closes the editor.
    if (drag) setDrag(null);
    else if (!applying) onClose();
  };
  const apply = async () => {
    setApplying(true);
    setError('');
    try {
      await onApply(boxes);
      onClose();
    } catch (failure) {
      // The boxes stay as drawn after a failure, and the buttons are released so that the user can
      // try again.
      setError(failureMessage(failure, '打码失败，请重试').text);
      setApplying(false);
    }
  };

  return (
    <Dialog
      title="调整人脸打码"
      label="调整底图人脸打码"
      description="在原图上拖动，框住每一张脸。可以添加多个区域。"
      width={640}
      holdsInput
      onClose={dismiss}
      footer={
        <>
          <Button
            className={styles.undo}
            disabled={applying || boxes.length === 0}
            onClick={() => setBoxes(boxes.slice(0, -1))}
          >
            撤销上一处
          </Button>
          <Button disabled={applying} onClick={onClose}>
            取消
          </Button>
          <Button look="strong" disabled={boxes.length === 0} busy={applying} onClick={apply}>
            应用打码
          </Button>
        </>
      }
    >
      <div className={styles.mat}>
        <div
          className={styles.area}
          onPointerDown={begin}
          onPointerMove={move}
          onPointerUp={(event) => event.isPrimary && endAt(pointOf(event))}
          role="application"
          aria-label="框选人脸"
          aria-description={KEYS_HINT}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys draw here
          tabIndex={0}
          onKeyDown={steer}
          onBlur={() => setDrag(null)}
          onPointerCancel={() => setDrag(null)}
        >
          <img src={src} alt="本地底图原图" draggable={false} />
          {(drag?.draft ? [...boxes, drag.draft] : boxes).map(({ x, y, w, h }, index) => (
            <span
              // biome-ignore lint/suspicious/noArrayIndexKey: boxes are only added and removed at the end
              key={index}
              className={styles.box}
              style={{ left: `${x * 100}%`, top: `${y * 100}%`, width: `${w * 100}%`, height: `${h * 100}%` }}
            />
          ))}
          <i className={styles.cross} style={{ left: `${cross.x * 100}%`, top: `${cross.y * 100}%` }} />
        </div>
      </div>
      <p className={styles.hint}>{KEYS_HINT}</p>
      <StatusLine message={error} tone="error" />
    </Dialog>
  );
}
