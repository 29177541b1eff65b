import { Button } from '../ui/Button';
import type { CardView } from './cardView';
import styles from './TaskFacts.module.css';

interface TaskFactsProps {
  facts: CardView['facts'];
  onOpenFolder?: () => void;
}

export function TaskFacts({ facts, onOpenFolder }: TaskFactsProps) {
  return (
    <div className={styles.facts}>
      <dl>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {onOpenFolder && (
        <Button size="small" onClick={onOpenFolder}>
          打开目录
        </Button>
      )}
    </div>
  );
}
