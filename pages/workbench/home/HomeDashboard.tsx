import { LayoutGrid } from 'lucide-react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { Button } from '../../ui/Button';
import { PageHeader } from '../../ui/PageHeader';
import styles from './HomeDashboard.module.css';
import { HomeEntries } from './HomeEntries';
import { HomeTools } from './HomeTools';
import { RecentTasks } from './RecentTasks';
import { ReferenceVideos } from './ReferenceVideos';

interface HomeDashboardProps {
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
  onShowAllFeatures?: () => void;
}

/** The first page after signing in. Everything on it comes from this computer. */
export function HomeDashboard({ onNavigate, onShowAllFeatures }: HomeDashboardProps) {
  return (
    <div className={styles.page}>
      <PageHeader title="常用功能">
        <HomeTools onNavigate={onNavigate} />
        <Button icon={LayoutGrid} onClick={onShowAllFeatures ?? (() => onNavigate('history'))}>
          {onShowAllFeatures ? '全部功能' : '查看全部任务'}
        </Button>
      </PageHeader>
      <HomeEntries onNavigate={onNavigate} />
      <div className={styles.low}>
        <ReferenceVideos />
        <RecentTasks onNavigate={onNavigate} />
      </div>
    </div>
  );
}
