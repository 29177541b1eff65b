import { cardState, stateText } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import type { Message } from '../../ui/Tone';

export const SAVED_MESSAGE = '本地处理完成，已自动保存到输出目录';

/** The line beside the button for the task of the last press, whose card may be out of sight. */
export function pressAnswer(task: GenerationTask): Message {
  const state = cardState(task);
  const { step, word, message, tone, reason } = state;
  const say = (text: string): Message => ({ text: text || word, tone, reason, isAnnounced: true });
  if (step === 'running' && task.taskId) return say(`已提交，${publicTaskCode(task.taskId)}，正在等待生成`);
  if (step === 'running' && !task.generationRoute && task.regenerateRequest)
    return say('正在提交图片生成任务');
  if (tone === 'success')
    return say(task.details?.结果序号 ? '本地处理完成，已拆分为独立图片任务' : SAVED_MESSAGE);
  return say(step === 'failed' ? stateText(state) : message);
}
