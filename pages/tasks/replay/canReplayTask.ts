import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import {
  assertGenerationV2TerminalReceipt,
  generationV2TerminalReceiptHasResults,
} from '../../../contracts/generation-v2/taskReceipts';
import { numberField } from '../../../contracts/legacy/requestFields';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { taskAccountScope } from '../../base/accountScope';
import { pageWide } from '../../base/surroundings';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { hasPoseTerminalOutcome } from '../pose-receipts/poseTerminalReceipts';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { announceTaskChange, loadGenerationTasks } from '../records/generationTaskStore';
import { isOrdered } from '../records/orderedPictures';
import { roundOf } from '../records/pictureState';
import {
  isAt,
  isPictureMissing,
  REPEATING,
  RESULT_LOST,
  repeatingOf,
  stageOf,
} from '../records/requestStage';
import { timesOf } from '../records/taskTimes';

/** Requests being regenerated, by account and id. */
const replayedSources = pageWide(() => new Set<string>());

const sourceName = (task: GenerationTask): string => `${taskAccountScope(task)}:${task.id}`;

/** Whether 重新生成 was pressed on its card, and hasn't ended. */
export const isBeingReplayed = (source: GenerationTask): boolean => replayedSources().has(sourceName(source));

/** Makes `replayRefusal` refuse the source while it is being regenerated, and at least for a double click. */
export async function onceForSource(source: GenerationTask, replay: () => Promise<void>): Promise<void> {
  const name = sourceName(source);
  replayedSources().add(name);
  try {
    await withMinimumDuration(replay());
  } finally {
    replayedSources().delete(name);
    // Its last record was written before, and forms would go on showing the picture as being made.
    announceTaskChange();
  }
}

/** Why no single picture can be regenerated from a task's stored request now. */
export type ReplayRefusal = 'incomplete' | 'not over' | 'being made' | 'made';

export function replayRefusal(
  task: GenerationTask,
  tasks: readonly GenerationTask[] = loadGenerationTasks(),
): ReplayRefusal | undefined {
  if (isMadeAgain(task, tasks)) return 'made';
  const { regenerateRequest: request, outputDir, page = '' } = task;
  if (!request || !outputDir?.trim() || /^video(?:Batch$|_|$)/.test(page)) return 'incomplete';
  if (asksForVideo(task, request.payload) || isCollage(task, request.payload) || !canSendAgain(task, request))
    return 'incomplete';
  if (!hasPoseTerminalOutcome(task) && !isOver(task, request)) return 'not over';
  const isMadeNow =
    isBeingReplayed(task) ||
    tasks.some((other) => other.details?.replaySourceTaskId === task.id && isBeingMade(other)) ||
    isOrderedAgain(task, tasks);
  return isMadeNow ? 'being made' : undefined;
}

export const canReplayTask = (task: GenerationTask, tasks?: readonly GenerationTask[]): boolean =>
  replayRefusal(task, tasks) === undefined;

function isOver(task: GenerationTask, request: RegenerateRequest): boolean {
  const { taskId, generationSubmissionState: state, generationTerminalReceipt: receipt } = task;
  // Refused before the service made a task of it, or lost on the way.
  if (isAt(task, 'missing') || (!taskId && isAt(task, 'failed', 'cancelled'))) return true;
  // Outfits and poses of older models stay marked as possibly sent until their picture is a file, which may come soon.
  const isLost = request.submitMethod !== 'generation-v2' && repeatingOf(task) === 'lost';
  const isOpen = state !== undefined && state !== 'rejected' && !isLost;
  return (
    isAt(task, 'saved', 'unsaved', 'failed', 'cancelled') &&
    (!isOpen || hasFinalReceipt(task, request)) &&
    (!receipt || receipt.terminal === true)
  );
}

/** A v2 request for one picture stays marked as possibly sent; its receipt shows that it has ended. */
function hasFinalReceipt(task: GenerationTask, { submitMethod, payload }: RegenerateRequest): boolean {
  const { id, taskId, generationTerminalReceipt, generationOriginalResultImages: originals } = task;
  const hasPicture = originals?.length === 1 && task.resultImages?.length === 1;
  if (task.generationSubmissionState !== 'unknown' || submitMethod !== 'generation-v2') return false;
  if (!taskId || payload.client_request_id !== id) return false;
  try {
    const body = buildGenerationV2Body(payload);
    const receipt = assertGenerationV2TerminalReceipt(generationTerminalReceipt, body, taskId);
    if (receipt.status === 'failed') return receipt.output_count === 1;
    return hasPicture && generationV2TerminalReceiptHasResults(receipt);
  } catch {
    return false;
  }
}

const asksForVideo = ({ selectedClientModel }: GenerationTask, payload: PlainRecord): boolean =>
  payload.workspace === 'video' ||
  [selectedClientModel, payload.model, payload.model_id].some((model) => String(model).startsWith('video_'));

const isBeingMade = (task: GenerationTask): boolean => REPEATING[stageOf(task)] === 'wait';

export const isOpenReplay = (task: GenerationTask): boolean =>
  Boolean(task.details?.replaySourceTaskId) && isBeingMade(task);

/** The ids of a request and of those that it repeats: the one on whose card it was ordered, and so on. */
function lineOf(
  { id, details }: Pick<GenerationTask, 'id' | 'details'>,
  tasks: readonly GenerationTask[],
  later: readonly string[] = [],
): string[] {
  const line = [...later, id];
  const source = details?.replaySourceTaskId;
  if (!source || line.includes(source)) return line;
  return lineOf(tasks.find((other) => other.id === source) ?? { id: source }, tasks, line);
}

/** The other requests for a task's picture, and not for one beside it. */
function samePicture(task: GenerationTask, tasks: readonly GenerationTask[]): GenerationTask[] {
  const key = task.details?.pictureKey;
  const first = lineOf(task, tasks).at(-1);
  const isSame = (other: GenerationTask) =>
    // Orders of the agent don't name their picture.
    lineOf(other, tasks).at(-1) === first ||
    (Boolean(key) &&
      other.details?.pictureKey === key &&
      other.page === task.page &&
      other.businessMode === task.businessMode &&
      roundOf(other) === roundOf(task));
  return tasks.filter((other) => other.id !== task.id && isSame(other));
}

/** Whether the picture that is missing here is being ordered again, by the page or from a card. The user needs one. */
export function isOrderedAgain(task: GenerationTask, tasks: readonly GenerationTask[]): boolean {
  if (!isPictureMissing(repeatingOf(task))) return false;
  // The page's next press sends an unsent request, and a failed save is repeated.
  const isOpen = (other: GenerationTask) => repeatingOf(other) === 'wait' || isAt(other, 'waiting');
  return isOrdered(task) || samePicture(task, tasks).some(isOpen);
}

/** Whether the picture that is missing here has been made since, by the page's own button or from a card. */
export function isMadeAgain(
  task: GenerationTask,
  tasks: readonly GenerationTask[] = loadGenerationTasks(),
): boolean {
  if (!isPictureMissing(repeatingOf(task)) || isAt(task, 'waiting')) return false;
  const isSince = (other: GenerationTask) =>
    timesOf(other).created > timesOf(task).created ||
    lineOf(other, tasks).includes(task.id) ||
    // This one was ordered in its place, and it has come after all.
    (other.details?.[RESULT_LOST] !== undefined && timesOf(other).updated > timesOf(task).created);
  const made = samePicture(task, tasks).filter((other) => isAt(other, 'saved') && isSince(other));
  // A card repeats a single picture.
  const isWhole = made.some(({ details }) => !details?.replaySourceTaskId);
  return isWhole || made.length >= (Number(task.outputCount) || 1);
}

/** One picture of a collage can't be made alone. */
export function isCollage({ clientResultFlow }: GenerationTask, payload: PlainRecord): boolean {
  const params = asPlainObject(payload.params);
  return (
    [clientResultFlow, params.client_result_flow].includes('collage_then_client_slice') ||
    numberField(params, 'slice_rows') > 1 ||
    numberField(params, 'slice_cols') > 1
  );
}

function canSendAgain(task: GenerationTask, { submitMethod, payload }: RegenerateRequest): boolean {
  if (wireBusinessMode(payload.business_mode) !== wireBusinessMode(task.businessMode)) return false;
  if (submitMethod === 'generation' || submitMethod === 'detail') {
    return recordText(payload, ['model']) !== '' && recordText(payload, ['client_request_id']) !== '';
  }
  const isList = Array.isArray(payload.items) && payload.items.length > 0;
  if (submitMethod !== 'generation-v2' || payload.model !== 'image_gpt_2_5' || isList) return false;
  try {
    return Boolean(buildGenerationV2Body({ ...payload, output_count: 1 }));
  } catch {
    return false;
  }
}
