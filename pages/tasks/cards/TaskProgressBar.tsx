/*
 * Draws a task's progress bar: full once the task has ended, with failure outranking completion,
 * and without a value before.
 */
import { ProgressBar } from '../../ui/ProgressBar';

interface TaskProgressBarProps {
  failed?: boolean;
  completed?: boolean;
}

export function TaskProgressBar({ failed, completed }: TaskProgressBarProps) {
  const ended = (failed && 'error') || (completed && 'success');
  return <ProgressBar label="生成进度" tone={ended || 'working'} value={ended ? 100 : null} />;
}
