import { type PointerEvent, useState } from 'react';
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

function pointOf({ clientX, clientY, currentTarget }: PointerEvent): Point {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  const clamp = (fraction: number) => Math.min(1, Math.max(0, fraction));
  return { x: clamp((clientX - left) / width), y: clamp((clientY - top) / height) };
}

const boxBetween = (a: Point, b: Point): FaceBox => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  w: Math.abs(b.x - a.x),
  h: Math.abs(b.y - a.y),
});

/** Lets the user draw rectangles over the faces of a base photo. */
export function FaceMaskEditorDialog({ src, initial, onClose, onApply }: FaceMaskEditorDialogProps) {
  const [boxes, setBoxes] = useState(initial);
  const [drag, setDrag] = useState<{ start: Point; draft?: FaceBox } | null>(null);
  const [applying, setApplying] = useState(false);
  const [error, setError] = useState('');

  const begin = (event: PointerEvent) => {
    if (applying || !event.isPrimary || event.button !== 0) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ start: pointOf(event) });
  };
  const move = (event: PointerEvent) => {
    if (drag && event.isPrimary) setDrag({ ...drag, draft: boxBetween(drag.start, pointOf(event)) });
  };
  const end = (event: PointerEvent) => {
    if (!drag || !event.isPrimary) return;
    const box = boxBetween(drag.start, pointOf(event));
    setDrag(null);
    if (box.w > MIN_BOX_SIZE && box.h > MIN_BOX_SIZE) setBoxes([...boxes, box]);
  };
  const apply = async () => {
    setApplying(true);
    setError('');
    try {
      await onApply(boxes);
      onClose();
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || '打码失败，请重试');
      setApplying(false);
    }
  };

  return (
    <Dialog
      title="调整人脸打码"
      label="调整底图人脸打码"
      description="在原图上拖动，框住每一张脸。可以添加多个区域。"
      width={640}
      onClose={() => !applying && onClose()}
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
          onPointerUp={end}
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
        </div>
      </div>
      <StatusLine message={error} tone="error" />
    </Dialog>
  );
}
