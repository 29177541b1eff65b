import { withPointsNote } from '../../tasks/cards/cardPoints';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks, writeGenerationTasks } from '../../tasks/records/generationTaskStore';
import { recordMessage } from '../../tasks/records/recordMessage';
import { isSetSaveAt } from '../../tasks/records/requestStage';
import type { EcommerceSetItemResult } from '../replies/mapSetItemResults';

/** A set is a parent record, which sends nothing, and one child per image, each an ordinary request. */

export const SET_PAGE = 'ecommerce_set_designer';

export const SET_NOT_STORED_MESSAGE = '本地任务记录无法完整保存，本次未提交；请检查本地存储空间';
export const SET_SAVED_MESSAGE = '生成结果已自动保存到本地';
export const SET_UNSAVED_MESSAGE = '图片已生成，本地保存失败；预览已保留，可重新保存';

export const designerTaskRecords = (ownerKey: string): GenerationTask[] =>
  loadGenerationTasks().filter((task) => task.page === SET_PAGE && String(task.ownerKey) === ownerKey);

export const removeTaskRecord = (id: string): boolean =>
  writeGenerationTasks(loadGenerationTasks().filter((task) => task.id !== id));

/** Empty for a record that is no child. */
export const parentIdOf = ({ id, generationBatchId = id }: GenerationTask): string =>
  generationBatchId === id ? '' : generationBatchId;

/** The set of an image. One that was regenerated is an entry of its own, and belongs to the set of its source. */
export function setIdOf(task: GenerationTask, records: readonly GenerationTask[]): string {
  const source = records.find(({ id }) => id === task.details?.replaySourceTaskId);
  return source ? setIdOf(source, records) : parentIdOf(task);
}

export const childrenOf = (id: string, records: readonly GenerationTask[]): GenerationTask[] =>
  records.filter((record) => parentIdOf(record) === id);

/** Sets and regenerated images, without the images of a set, also of one that was deleted. */
export const setEntries = (records: readonly GenerationTask[]): GenerationTask[] =>
  records.filter((record) => !parentIdOf(record));

/** The requests of a set: one or more for each image, and their regenerations, which are records of their own. */
export function setMembers(id: string, records: readonly GenerationTask[]): GenerationTask[] {
  const members = childrenOf(id, records);
  const isMember = (task: GenerationTask) =>
    members.some((member) => member.id === task.details?.replaySourceTaskId);
  // Oldest first, since a regeneration can be regenerated.
  for (const record of records.toReversed())
    if (isMember(record) && !members.includes(record)) members.push(record);
  return members;
}

/** The n of `结果序号` "n/N"; 0 when the record has none. */
export const imageNumberOf = ({ details }: GenerationTask): number =>
  Number(/^(\d+)\//.exec(details?.结果序号 ?? '')?.[1] ?? 0);

/** One generation-v2 request for all images of a set, as earlier versions sent it. */
export const isWholeSetV2 = ({ regenerateRequest: request }: GenerationTask): boolean =>
  request?.submitMethod === 'generation-v2' && Array.isArray(request.payload.items);

/** The service's copies come first: the user may have moved or deleted the files. */
export const imagesToSave = (record: GenerationTask): string[] =>
  record.generationOriginalResultImages?.length
    ? record.generationOriginalResultImages
    : (record.resultImages ?? []);

/** The service's copy of a task's result. The tiles of a collage have none. */
export function originalOf(shown: string): string {
  const task = loadGenerationTasks().find(({ resultImages }) => resultImages?.includes(shown));
  const { resultImages = [], generationOriginalResultImages: originals = [] } = task ?? {};
  return (originals.length === resultImages.length && originals[resultImages.indexOf(shown)]) || shown;
}

export const hasSaveFailed = (record: GenerationTask): boolean =>
  cardState(record).step === 'unsaved' || isSetSaveAt(record, 'unsaved');

const FAILED_STEPS: readonly CardStep[] = ['failed', 'cancelled', 'stopped'];

/** Also one that was refused or cancelled, and one whose outcome only support can tell. */
export const hasFailed = (record: GenerationTask): boolean => FAILED_STEPS.includes(cardState(record).step);

export function hasEnded(record: GenerationTask): boolean {
  const { step } = cardState(record);
  return step === 'done' || step === 'unsaved' || FAILED_STEPS.includes(step);
}

/** Stored and being prepared, or waiting for its turn. */
export const isQueuedChild = (child: GenerationTask): boolean =>
  !child.taskId && child.generationSubmissionState === 'unconfirmed' && cardState(child).step === 'running';

/** Why a request has no image, and whether it was charged. */
export const failureTextOf = (record: GenerationTask): string =>
  withPointsNote(recordMessage(record).text || '生成失败', record);

/** A saved image is shown from its file. A missing child reads as running. */
export function setChildResult(child: GenerationTask | undefined): EcommerceSetItemResult {
  if (!child) return { status: 'running' };
  const { taskId } = child;
  const url = child.resultImages?.[0] ?? child.generationOriginalResultImages?.[0];
  if (url) return { status: 'succeeded', url, taskId };
  if (hasFailed(child)) return { status: 'failed', error: failureTextOf(child), taskId };
  return { status: isQueuedChild(child) ? 'queued' : 'running', taskId };
}
