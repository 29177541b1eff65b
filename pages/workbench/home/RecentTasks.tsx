import { Clapperboard, Image } from 'lucide-react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import { posePendingKey } from '../../../contracts/values/storedKeys';
import { currentAccountScope, scopedStorageKey } from '../../base/accountScope';
import { useShown } from '../../base/shown';
import { withAllPoses } from '../../tasks/pose-receipts/poseGenerationTasks';
import { type GenerationTask, withoutSummaries } from '../../tasks/records/GenerationTask';
import { GENERATION_TASK_STORAGE_KEY } from '../../tasks/records/generationTaskStore';
import { useTasks } from '../../tasks/records/useTasks';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { Picture } from '../../ui/Picture';
import { StatusChip } from '../../ui/StatusChip';
import home from './HomeDashboard.module.css';
import styles from './RecentTasks.module.css';
import { recentTask, storedTasks, taskCounts } from './recentTaskSummary';

const SHOWN_TASKS = 6;

/** The task store can't read the `{ tasks }` and `{ items }` forms of earlier versions; home still lists them. */
function tasksOrLegacyList(stored: readonly GenerationTask[]) {
  const tasks = withoutSummaries(withAllPoses(stored));
  return tasks.length > 0
    ? tasks
    : storedTasks(localStorage.getItem(scopedStorageKey(GENERATION_TASK_STORAGE_KEY)));
}

interface RecentTasksProps {
  onNavigate: (page: string, businessMode?: BusinessMode) => void;
}

/** The newest tasks stored on this computer. */
export function RecentTasks({ onNavigate }: RecentTasksProps) {
  const tasks = useTasks(tasksOrLegacyList) as readonly PlainRecord[];
  const { running, failed } = taskCounts(tasks);
  const recent = tasks.slice(0, SHOWN_TASKS).map((task, place) => recentTask(task, place, tasks));
  // Each market has a history of its own.
  const [newest] = recent;
  const openHistory = (task = newest) => onNavigate('history', task?.businessMode);
  return (
    <section aria-label="最近任务">
      <header className={home.head}>
        <h2>最近任务</h2>
        <p>
          {running} 项运行中 · {failed} 项待处理
        </p>
        <Button look="quiet" size="small" onClick={() => openHistory()}>
          查看全部
        </Button>
      </header>
      {tasks.length === 0 ? (
        <NoTasks />
      ) : (
        <ul className={styles.list}>
          {recent.map((task) => (
            <li key={task.key}>
              <Picture
                width={32}
                src={task.image}
                alt=""
                icon={task.isVideo ? Clapperboard : Image}
                className={styles.thumb}
              />
              <span className={styles.name} title={task.name}>
                {task.name}
              </span>
              <span className={styles.workspace}>{task.workspace}</span>
              <span className={styles.status}>
                <StatusChip bare label={task.status} tone={task.tone} />
              </span>
              <span className={styles.points}>{task.points}</span>
              <Button
                look="quiet"
                size="small"
                aria-label={`查看${task.name}`}
                onClick={() => openHistory(task)}
              >
                查看
              </Button>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

/** Pose changes have a journal of their own. It is read again whenever the page is shown. */
function NoTasks() {
  useShown();
  const { accountScope } = currentAccountScope();
  const hasPoses = (localStorage.getItem(posePendingKey(accountScope)) ?? '[]') !== '[]';
  return (
    <EmptyState
      icon={Image}
      title="这里暂无任务记录"
      text={hasPoses ? '模特换姿的任务在历史记录中查看。' : '提交图片生成后，任务会显示在这里。'}
      className={styles.none}
    />
  );
}
