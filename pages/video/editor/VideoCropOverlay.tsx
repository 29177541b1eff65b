import { useRef } from 'react';
import type { CanvasSize } from '../../../contracts/canvas/CanvasDocument';
import { Button } from '../../ui/Button';
import { draggable } from './draggable';
import { CROP_SIDES, type CropGrip, cropForRatio, dragCrop } from './dragRules';
import type { CropRect } from './EditorProject';
import styles from './VideoCropOverlay.module.css';

interface VideoCropOverlayProps {
  rect: CropRect;
  source: CanvasSize;
  onChange(rect: CropRect): void;
}

const RATIOS = ['1:1', '16:9', '9:16', '4:3', '3:4'];
const SIDE_NAMES = { n: '上', e: '右', s: '下', w: '左', ne: '右上', nw: '左上', se: '右下', sw: '左下' };

const percent = (fraction: number) => `${fraction * 100}%`;
const pixels = (fraction: number, side: number) => Math.max(1, Math.round(fraction * side));

/** The crop rectangle over the picture. */
export function VideoCropOverlay({ rect, source, onChange }: VideoCropOverlayProps) {
  const box = useRef<HTMLDivElement>(null);
  const place = {
    left: percent(rect.x),
    top: percent(rect.y),
    width: percent(rect.width),
    height: percent(rect.height),
  };

  const grip = (name: CropGrip) =>
    draggable(({ x, y }) => {
      const travel = { x: x / (box.current?.clientWidth || 1), y: y / (box.current?.clientHeight || 1) };
      onChange(dragCrop(rect, name, travel));
    });

  return (
    <div ref={box} className={styles.overlay}>
      <div className={styles.dimmed}>
        <div style={place} />
      </div>
      <div className={styles.rect} style={place}>
        <button type="button" aria-label="移动裁剪范围" className={styles.frame} {...grip('move')} />
        {CROP_SIDES.map((side) => (
          <button
            key={side}
            type="button"
            aria-label={`调整裁剪范围：${SIDE_NAMES[side]}`}
            className={styles.handle}
            data-side={side}
            {...grip(side)}
          />
        ))}
      </div>
      <div className={styles.bar}>
        <b>
          {pixels(rect.width, source.width)} × {pixels(rect.height, source.height)}
        </b>
        {RATIOS.map((ratio) => (
          <Button
            key={ratio}
            look="quiet"
            size="small"
            onClick={() => onChange(cropForRatio(ratio, source.width, source.height))}
          >
            {ratio}
          </Button>
        ))}
        <span>拖动调整裁剪范围</span>
      </div>
    </div>
  );
}
