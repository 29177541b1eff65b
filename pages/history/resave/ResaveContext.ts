import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PlainRecord } from '../../../contracts/values/records';
import { safeFolderName } from '../../../contracts/values/safeFilePart';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { currentAccountScope } from '../../base/accountScope';
import type { ImageCalls } from '../../tasks/generation-v2/ImageRequestContext';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isPartlyMade } from '../../tasks/records/requestStage';
import { claimTaskSave } from '../../tasks/records/taskClaims';
import {
  type PreparedImages,
  type ShownSaveOutcome,
  saveOutcomeMessage,
} from '../../tasks/saving/saveResults';
import { saveTaskResults } from '../../tasks/saving/saveTaskResults';
import type { Message } from '../../ui/Tone';

/** The history page for which a save runs. No save submits anything. */
export interface ResaveContext {
  api: ImageCalls & Pick<ApiClient, 'getTolmoVideoJob'>;
  session: AccountSession;
  businessMode: BusinessMode;
  /** False once the account or the page has changed. */
  isCurrent(): boolean;
  /** The user asked: everything is saved again. The refresh saves only what is missing. */
  byUser: boolean;
  /** Where the files go; their task's own folder without one. */
  outputDir?: string;
}

/** A request as this computer knows it, as the service does, or both. */
export interface KnownRequest {
  task?: GenerationTask;
  record?: PlainRecord;
}

export const NO_RESULT_YET = '暂时无法获取生成结果，请稍后刷新记录再保存';
export const STILL_RUNNING = '任务仍在处理中，请稍后刷新历史记录';

export function assertCurrent({ isCurrent }: ResaveContext): void {
  if (!isCurrent()) throw new UserRefusal('账号或页面已切换，请在原账号恢复结果');
}

export async function withSaveClaim<Result>(
  task: Pick<GenerationTask, 'id' | 'taskId'>,
  save: () => Promise<Result>,
): Promise<Result> {
  const release = claimTaskSave(currentAccountScope().accountScope, task);
  if (!release) throw new UserRefusal('正在查询和保存原任务结果');
  return save().finally(release);
}

export const saveNotice = (outcome: ShownSaveOutcome): Message => ({
  text: saveOutcomeMessage(outcome),
  tone: outcome.complete ? 'success' : 'error',
});

/** `failure` says what is missing, and why. */
export const restoreNotice = (isComplete: boolean, failure: string): Message =>
  isComplete
    ? { text: '已重新保存历史结果', tone: 'success' }
    : { text: failure || '重新保存部分失败，请检查输出目录', tone: 'error' };

/** Saves the results of a record that is no task of this computer. */
export async function saveTransientTask(
  task: GenerationTask,
  reply: unknown,
  images: PreparedImages,
): Promise<Message> {
  if (images.length === 0) throw new UserRefusal(NO_RESULT_YET);
  const outcome = await saveTaskResults(task, reply, images, { byUser: true });
  const notice = restoreNotice(outcome?.complete ?? false, outcome ? saveOutcomeMessage(outcome) : '');
  // Nothing else names the folder, since no task of this computer has one.
  return notice.tone === 'success' ? { ...notice, text: `${notice.text}到 ${task.outputDir}` } : notice;
}

/** Saves under the history's base name, in the task's own sub-folders, and updates its record if it is stored. */
export async function saveHistoryImages(
  { businessMode, byUser, outputDir }: ResaveContext,
  task: GenerationTask,
  images: PreparedImages,
  isPartial = isPartlyMade(task),
): Promise<ShownSaveOutcome> {
  const { page, taskId, id } = task;
  const name = `${businessMode}_${page}_history_${safeFolderName(taskId || id, 'task')}`;
  const outcome = await saveTaskResults(task, {}, images, {
    byUser,
    outputDir,
    baseName: page === 'video' ? undefined : name,
    words: ({ complete }) => (complete && isPartial ? { status: '部分完成' } : {}),
  });
  if (!outcome) throw new UserRefusal('账号已切换，请返回原账号查看保存结果');
  return outcome;
}
