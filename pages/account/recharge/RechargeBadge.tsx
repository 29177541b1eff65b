import { classNames } from '../../ui/classNames';
import tones from '../../ui/tones.module.css';
import styles from './RechargePage.module.css';

const TONES = { gold: tones.warning, blue: tones.working, gray: tones.neutral };

/** Renders nothing for an empty label. */
export const RechargeBadge = ({ label, tone = 'gold' }: { label: string; tone?: keyof typeof TONES }) =>
  label && <span className={classNames(styles.badge, TONES[tone])}>{label}</span>;
