import { CircleAlert, Minus, X } from 'lucide-react';
import { classNames } from '../../ui/classNames';
import { Ring } from '../../ui/Ring';
import type { PoseOverlay } from './poseOverlay';
import styles from './TaskStatusGlyph.module.css';

const SIGNS = {
  busy: <Ring />,
  cancelled: <Minus aria-hidden />,
  failed: <X aria-hidden />,
  review: <CircleAlert aria-hidden />,
};

export function PoseCardOverlay({ sign, text, note }: PoseOverlay) {
  return (
    <span className={classNames(styles.glyph, styles[sign])}>
      {SIGNS[sign]}
      <b>{text}</b>
      {note}
    </span>
  );
}
