import { Image } from 'lucide-react';
import { useMemo, useSyncExternalStore } from 'react';
import { scopedStorageKey } from '../../base/accountScope';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { Picture } from '../../ui/Picture';
import { StatusChip } from '../../ui/StatusChip';
import home from './HomeDashboard.module.css';
import styles from './RecentTasks.module.css';
import { recentTask, storedTasks, taskCounts } from './recentTaskSummary';

const SHOWN_TASKS = 6;

/** Every change of the task store says so with this event. */
const watchTasks = (changed: () => void) => {
  addEventListener('orvx-task-store-change', changed);
  return () => removeEventListener('orvx-task-store-change', changed);
};

const readTasks = () => localStorage.getItem(scopedStorageKey('orvx.generation.tasks.v2'));

/** The newest tasks of this computer. */
export function RecentTasks({ onNavigate }: { onNavigate: (page: string) => void }) {
  const stored = useSyncExternalStore(watchTasks, readTasks);
  const tasks = useMemo(() => storedTasks(stored), [stored]);
  const { running, failed } = taskCounts(tasks);
  const openHistory = () => onNavigate('history');
  return (
    <section aria-label="最近任务">
      <header className={home.head}>
        <h2>最近任务</h2>
        <p>
          {running} 项运行中 · {failed} 项待处理
        </p>
        <Button look="quiet" size="small" onClick={openHistory}>
          查看全部
        </Button>
      </header>
      {tasks.length === 0 ? (
        <EmptyState icon={Image} title="暂无本地任务记录" className={styles.none} />
      ) : (
        <ul className={styles.list}>
          {tasks
            .slice(0, SHOWN_TASKS)
            .map(recentTask)
            .map((task) => (
              <li key={task.key}>
                <Picture lazy src={task.image} alt="" icon={Image} className={styles.thumb} />
                <span className={styles.name} title={task.name}>
                  {task.name}
                </span>
                <span className={styles.workspace}>{task.workspace}</span>
                <span className={styles.status}>
                  <StatusChip bare label={task.status} tone={task.tone} />
                </span>
                <span className={styles.points}>{task.points}</span>
                <Button look="quiet" size="small" aria-label={`查看${task.name}`} onClick={openHistory}>
                  查看
                </Button>
              </li>
            ))}
        </ul>
      )}
    </section>
  );
}
