import { ChevronDown, ChevronUp } from 'lucide-react';
import { IconButton } from '../../ui/IconButton';
import { Picture } from '../../ui/Picture';
import styles from './Tutorials.module.css';

const STEPS = [1, 2, 3, 4];

/** Four drawings of the board: adding, connecting, generating and cutting. */
export function Tutorials({ isExpanded, onToggle }: { isExpanded: boolean; onToggle(): void }) {
  return (
    <section className={styles.tutorials} aria-label="新手教程">
      <div className={styles.head}>
        <h2>新手教程</h2>
        <p>教程封面示意</p>
        <IconButton
          size="small"
          icon={isExpanded ? ChevronDown : ChevronUp}
          label={isExpanded ? '收起教程' : '展开教程'}
          onClick={onToggle}
        />
      </div>
      {isExpanded && (
        <div className={styles.pictures}>
          {STEPS.map((step) => (
            <Picture
              key={step}
              src={`canvas/video-tutorials/canvas-tutorial-step-0${step}.jpg`}
              alt={`画布教程封面示意 ${step}`}
              ratio="2"
              lazy
            />
          ))}
        </div>
      )}
    </section>
  );
}
