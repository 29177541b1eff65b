import { ChevronRight, CircleX } from 'lucide-react';
import { useSelector } from '../../base/useSelector';
import { withoutSummaries } from '../../tasks/records/GenerationTask';
import { isAt } from '../../tasks/records/requestStage';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { useTasks } from '../../tasks/records/useTasks';
import { SectionHeader } from '../../ui/SectionHeader';
import type { TicketCenter } from './TicketCenter';
import styles from './TicketForms.module.css';
import { ticketOfTask } from './ticketRecords';

const SHOWN_TASKS = 6;

/** Each button sends a ticket for its task, or opens the one that there is. */
export function RecentFailedTasks({ center }: { center: TicketCenter }) {
  const { tickets, isBusy } = useSelector(center, ({ tickets, loading, sending }) => ({
    tickets,
    // There may be a ticket that isn't listed yet.
    isBusy: loading || sending,
  }));
  const tasks = useTasks((all) =>
    withoutSummaries(all)
      .filter((task) => isAt(task, 'failed', 'unsaved', 'review'))
      .slice(0, SHOWN_TASKS),
  );
  if (tasks.length === 0) return null;
  return (
    <div className={styles.failed}>
      <SectionHeader title="最近失败任务" />
      {tasks.map((task) => {
        const ticket = ticketOfTask(tickets, task.id);
        return (
          <button
            key={task.id}
            type="button"
            aria-disabled={!ticket && isBusy}
            onClick={() => {
              if (ticket) void center.openTicket(ticket);
              else if (!isBusy) void center.submitFailedTaskTicket(task);
            }}
          >
            <CircleX aria-hidden />
            <span>
              <span>{task.title || '生成任务'}</span>
              <small>
                {publicTaskCode(task.taskId) || task.status} ·{' '}
                {ticket ? `已提交工单 ${ticket.id}` : '点击提交工单'}
              </small>
            </span>
            <ChevronRight aria-hidden />
          </button>
        );
      })}
    </div>
  );
}
