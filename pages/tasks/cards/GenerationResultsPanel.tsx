import { Eye, Images } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useReducer, useRef } from 'react';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import { Button } from '../../ui/Button';
import { EmptyState } from '../../ui/EmptyState';
import { HiddenHeading } from '../../ui/HiddenHeading';
import { StatusLine } from '../../ui/StatusLine';
import { Waterfall } from '../../ui/Waterfall';
import type { GenerationTask } from '../records/GenerationTask';
import { countOrdered } from '../records/orderedPictures';
import { useTasks } from '../records/useTasks';
import { canReplayTask, isMadeAgain } from '../replay/canReplayTask';
import { picturesOf } from '../saving/taskPictures';
import styles from './GenerationResultsPanel.module.css';
import { TaskCard } from './TaskCard';
import { type CardFilter, useResultCards } from './useResultCards';
import { useSteadyScroll } from './useSteadyScroll';
import type { CardCalls } from './useTaskCard';

interface GenerationResultsPanelProps extends Omit<CardCalls, 'onRemove'> {
  businessMode: BusinessMode;
  page: PageKey;
  /** The most cards shown; 0 shows all. */
  limit?: number;
  /** "workspace" on picture pages: adds a heading and makes finished cards terse. */
  appearance?: 'workspace';
  headingTitle?: string;
  /** Follows the number of tasks. */
  headingNote?: string;
  /** Rendered before the heading, such as a filter. */
  beforeHeading?: ReactNode;
  statusFilter?: CardFilter;
  /** Hides the summary card of a press that sent several requests, so that each picture is shown once. */
  hidesSummaries?: boolean;
  /** The task that the page works with. */
  selectedTaskId?: string;
  emptyTitle?: string;
  emptyDescription?: string;
}

/** The first part of a split request takes over its card, whose picture then stays on screen. */
const cardKey = ({ id, details }: GenerationTask): string =>
  details?.结果序号?.startsWith('1/') ? id.replace(/-1$/, '') : id;

/** Moves focus to the next card when one is closed with the keyboard. */
function leaveCard(): void {
  const card = document.querySelector('article:has(:focus-visible)');
  const next = card?.nextElementSibling ?? card?.previousElementSibling;
  next?.querySelector<HTMLElement>('[aria-label="关闭任务卡片"]')?.focus();
}

/** A page's requests as cards. Fills its container, and scrolls when that has a fixed height. */
export function GenerationResultsPanel({
  businessMode,
  page,
  limit = 30,
  appearance,
  headingTitle = '生成结果',
  headingNote,
  beforeHeading,
  statusFilter = '全部',
  hidesSummaries = false,
  selectedTaskId,
  emptyTitle = '暂无任务',
  emptyDescription = '提交任务后，会在这里显示生成进度、结果缩略图和失败原因。',
  onRestore,
  onResave,
  onRegenerate,
}: GenerationResultsPanelProps) {
  const cards = useResultCards({ page, businessMode, limit, filter: statusFilter, hidesSummaries });
  const { tasks, shown, closedCount, isClosedShown } = cards;
  // The end of an order frees the earlier cards of its pictures, and changes no record.
  useTasks(countOrdered);
  const scroller = useRef<HTMLDivElement>(null);
  useSteadyScroll(scroller, { tasks: shown, selectedId: selectedTaskId });
  const calls = useRef<CardCalls>({});
  const [, drawAgain] = useReducer((times: number) => times + 1, 0);
  useLayoutEffect(() => {
    const onRemove = (task: GenerationTask) => {
      leaveCard();
      cards.close(task);
    };
    // A request can be regenerated again once this has ended, which changes no record.
    const regenerate = async (task: GenerationTask) => onRegenerate?.(task).finally(drawAgain);
    calls.current = { onRestore, onResave, onRegenerate: regenerate, onRemove };
  });

  return (
    <div className={styles.panel}>
      {appearance === 'workspace' && (
        <header className={styles.heading}>
          {beforeHeading}
          <h2>{headingTitle}</h2>
          <p>
            当前显示 {shown.length} 项任务{headingNote && ` · ${headingNote}`}
          </p>
          {closedCount > 0 ? (
            <Button
              look="quiet"
              size="small"
              icon={Eye}
              aria-pressed={isClosedShown}
              onClick={cards.toggleClosed}
            >
              {isClosedShown ? '收起已关闭卡片' : `恢复查看 ${closedCount} 项已关闭卡片`}
            </Button>
          ) : (
            shown.length > 0 && <small>关闭后可恢复</small>
          )}
        </header>
      )}
      {!appearance && <HiddenHeading level={2}>{headingTitle}</HiddenHeading>}
      {cards.conflicts > 0 && (
        <StatusLine
          tone="error"
          message={`${cards.conflicts} 条同编号记录身份不符；旧记录仍保留在本地，请联系支持核查。`}
        />
      )}
      {shown.length === 0 ? (
        <EmptyState alone icon={Images} title={emptyTitle} text={emptyDescription} />
      ) : (
        <div ref={scroller} className={styles.cards}>
          <Waterfall columnWidth={appearance ? 180 : 236} maxColumns={appearance ? 5 : 4}>
            {shown.map((task) => (
              <TaskCard
                key={cardKey(task)}
                task={task}
                images={picturesOf(task)}
                appearance={appearance}
                selected={task.id === selectedTaskId}
                canRegenerate={Boolean(onRegenerate)}
                isReplayable={Boolean(onRegenerate) && canReplayTask(task, tasks)}
                isMadeAgain={isMadeAgain(task, tasks)}
                calls={calls}
              />
            ))}
          </Waterfall>
        </div>
      )}
    </div>
  );
}
