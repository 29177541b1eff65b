import { Check, Minus, TriangleAlert, X } from 'lucide-react';
import { classNames } from './classNames';
import { Ring } from './Ring';
import styles from './StatusChip.module.css';
import type { Tone } from './Tone';
import tones from './tones.module.css';

const signs = { neutral: Minus, success: Check, warning: TriangleAlert, error: X };

interface StatusChipProps {
  label: string;
  tone?: Tone;
  /** Without a background, for rows and cards. */
  bare?: boolean;
}

/** A status as an icon and a word. */
export function StatusChip({ label, tone = 'neutral', bare = false }: StatusChipProps) {
  const Sign = tone === 'working' ? null : signs[tone];
  return (
    <span className={classNames(styles.chip, tones[tone], bare && styles.bare)}>
      {Sign ? <Sign aria-hidden /> : <Ring small />}
      {label}
    </span>
  );
}
