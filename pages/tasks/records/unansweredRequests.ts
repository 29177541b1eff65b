import { isAfterPress } from '../../base/pressSeries';
import { type GenerationTask, isUnsaved } from './GenerationTask';
import { lookupNote } from './lostRequests';
import { asksFor } from './requestKey';
import { isAt, REPEATING, repeatingOf, stageOf } from './requestStage';

/** Why an order is refused whose pictures are made, and not on the disk yet. */
export const BEING_SAVED =
  '图片已生成，系统会继续尝试保存，不会重复扣点；要存到其他目录，请在任务卡片或历史记录中点“重新保存”';

/** Why one of several clicks on a form that may be ordered repeatedly orders nothing. */
export const JUST_SENT = '刚刚已提交；要再次生成，请停 3 秒再点';

/** Clicks that follow each other closely are one decision, and the first of them has ordered this. */
const isJustOrdered = (task: GenerationTask): boolean =>
  REPEATING[stageOf(task)] !== 'anew' && isAfterPress(Date.parse(task.createdAt ?? ''));

/**
 * The request that an order of these pictures must wait for: the service may have charged it, and hasn't named its task
 * yet, or its pictures are paid for and can't be saved at the moment. For pages with one picture a press, where a later
 * press while the first picture is generated asks for another one. A regeneration counts from its click.
 */
export const unansweredFor = (
  keys: readonly string[],
  tasks: readonly GenerationTask[],
): GenerationTask | undefined =>
  tasks.find((task) => {
    const stage = stageOf(task);
    const isRegenerated = stage === 'preparing' && Boolean(task.details?.replaySourceTaskId);
    const isOpen =
      stage === 'unanswered' || isRegenerated || (isUnsaved(task) && repeatingOf(task) === 'wait');
    return (isOpen || isJustOrdered(task)) && keys.some((key) => asksFor(task, key));
  });

/** Tells why an order waits for such a request. `underWay` says that it hasn't been answered. */
export function waitingText(open: GenerationTask, underWay: string): string {
  if (isUnsaved(open)) return BEING_SAVED;
  return isAt(open, 'running', 'saving', 'saved') ? JUST_SENT : lookupNote(open) || underWay;
}
