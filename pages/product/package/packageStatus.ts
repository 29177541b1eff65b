import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isAt } from '../../tasks/records/requestStage';
import { type Message, noMessage } from '../../ui/Tone';
import type { LogLine } from './PackageProgress';
import { isLookedFor, isUnderWay } from './packageTasks';

/** How the page's requests stand now: the newest line of the log that is still true, else their number. */
export function packageStatus(log: readonly LogLine[], records: readonly GenerationTask[]): Message {
  const line = log.find(({ holds }) => holds?.() ?? true);
  if (line) return line.message;
  const open = records.filter(isUnderWay);
  if (open.length === 0) return noMessage;
  const isWaiting = open.every((task) => isAt(task, 'unanswered') && !isLookedFor(task));
  const text = `${open.length} 个任务${isWaiting ? '提交中' : '处理中'}`;
  return { text, tone: 'working', isAnnounced: true };
}
