import { Hourglass } from 'lucide-react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { FeatureCatalogueEntry } from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { pageIcons } from '../pageIcons';
import styles from './ComingSoonPage.module.css';

interface ComingSoonPageProps {
  title: string;
  reason?: string;
  /** What can be used in the meantime. */
  open: readonly FeatureCatalogueEntry[];
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
}

/** Stands where a page will be, and leads on to some that are there. */
export function ComingSoonPage({ title, reason = '该功能待开放', open, onNavigate }: ComingSoonPageProps) {
  return (
    <section className={styles.page}>
      <div className={styles.card}>
        <Hourglass aria-hidden />
        <h1>{title}</h1>
        <p>{reason}</p>
        <small>暂时无法使用，当前不会提交任务或产生扣点。</small>
        <h2>现在可以使用</h2>
        <div className={styles.open}>
          {open.map(({ key, label, businessMode }) => (
            <Button key={key} icon={pageIcons[key]} onClick={() => onNavigate(key, businessMode)}>
              {label}
            </Button>
          ))}
        </div>
      </div>
    </section>
  );
}
