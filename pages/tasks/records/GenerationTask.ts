import type { MessageReason } from '../../../contracts/errors/Message';
import type { ReceiptOutput } from '../../../contracts/generation-v2/receiptResults';
import type { GenerationV2TerminalReceipt } from '../../../contracts/generation-v2/taskReceipts';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import type { PlainRecord } from '../../../contracts/values/records';
import type { WorkspaceLabel } from '../../../contracts/values/workspaces';
import type { RuntimeStep } from './RuntimeStep';
import { isAt, type TaskStatus } from './requestStage';

/**
 * How far a submission has come. `unconfirmed` is stored and not sent. `unknown` may have been sent: it is written
 * just before, and from then on the request is only looked up, never sent again. `support_required` means that
 * looking it up gave no answer, and has stopped.
 */
export type GenerationSubmissionState =
  'unconfirmed' | 'unknown' | 'quote_changed' | 'rejected' | 'support_required';

export interface RegenerateRequest {
  submitMethod: 'generation' | 'detail' | 'generation-v2' | 'product_fast' | 'white_bg';
  /** The exact body that was or will be sent. */
  payload: PlainRecord;
}

/** One request and all that is known about it here: for cards, queue, history, usage and support. */
export interface GenerationTask {
  /** The id that the request is sent with. Lines of a batch are "<batch>-1", "<batch>-2" and so on. */
  id: string;
  /** The service's id, once it has accepted the request. */
  taskId?: string;
  storageAccountScope?: string;
  /** The account's user id. */
  ownerKey?: string | number;
  businessMode: BusinessMode;
  page?: PageKey;
  /** What the page was called; see `taskKindLabel`. */
  workspace: WorkspaceLabel;
  title?: string;
  /** For display. What it means for the request is decided by `stageOf`. */
  status?: TaskStatus;
  /** Percent. */
  progress?: number;
  message?: string;
  /** Of the message; see `recordMessage`. */
  reason?: MessageReason;
  operator?: string;
  outputCount?: string | number;
  outputDir?: string;
  /** The page's file naming, which recovery uses too. */
  resultFiles?: { baseName: string; subDirs?: string[]; imageBaseNames?: string[] };
  estimatedPoints?: string;
  chargedPoints?: string;
  /** What is shown: previews of saved files, else the service's own addresses. */
  resultImages?: string[];
  runtimeLogs?: RuntimeStep[];
  /** Labelled facts for cards, and marks that pages leave for themselves. */
  details?: Record<string, string>;
  selectedClientModel?: string;
  targetOutputSize?: string;
  clientResultFlow?: 'direct_multi_output' | 'collage_then_client_slice' | 'single_output';
  regenerateRequest?: RegenerateRequest;
  generationRoute?: 'v2';
  generationQueryPath?: string;
  generationSubmissionState?: GenerationSubmissionState;
  /** The parent record's id; a parent names itself. */
  generationBatchId?: string;
  /** Which one of its service task's results belongs to this record. */
  resultIndex?: number;
  generationResultIndexes?: number[];
  generationTerminalReceipt?: GenerationV2TerminalReceipt;
  generationOutputs?: ReceiptOutput[];
  /** The results where the service keeps them. */
  generationOriginalResultImages?: string[];
  /** The results cut and padded, ready to be saved. */
  generationPreparedResultImages?: string[];
  createdAt?: string;
  updatedAt?: string;
}

/**
 * Whether a request may have been sent and its results aren't safe yet. The service may charge it, and this record
 * may be the only trace of it.
 */
export function isUnsettled(task: GenerationTask): boolean {
  const { taskId, generationSubmissionState: state, regenerateRequest } = task;
  // Without a task, the lookup has ended for good, so nothing would ever settle it.
  if (isAt(task, 'review')) return Boolean(taskId);
  // A record that names no request can't be looked up.
  const isTraceable = Boolean(taskId || state || regenerateRequest);
  return isTraceable && isAt(task, 'unanswered', 'running', 'saving', 'unsaved');
}

/** The id of its batch or image set, or its own. */
export const batchIdOf = ({ id, generationBatchId }: GenerationTask): string => generationBatchId ?? id;

/** The record of a whole press. It sends nothing; its requests name it in `details.parentRequestId`. */
export const isSplitSummary = ({ details }: GenerationTask): boolean => details?.taskRole === 'split_summary';

/** Of the record that stands for a whole press or image set, if the request is part of one. */
const summaryIdOf = ({ id, generationBatchId, details }: GenerationTask): string | undefined =>
  details?.parentRequestId ?? (generationBatchId === id ? undefined : generationBatchId);

/**
 * Leaves out the summaries whose requests are listed themselves: their pictures would be there twice, and be saved
 * twice.
 */
export function withoutSummaries(tasks: readonly GenerationTask[]): GenerationTask[] {
  const summarised = new Set(tasks.map(summaryIdOf));
  return tasks.filter(({ id, taskId }) => taskId || !summarised.has(id));
}

/** Its pictures are made and paid for, and not all of them are files yet. */
export const isUnsaved = (task: GenerationTask): boolean => isAt(task, 'unsaved');

/** Something may still come of it without a new order. */
export const isUnfinished = (task: GenerationTask): boolean =>
  isAt(task, 'preparing', 'waiting', 'unanswered', 'missing', 'running', 'saving');

/** The user gave it up before anything was sent: it costs nothing. */
export const isCancelledUnsent = (task: GenerationTask): boolean => !task.taskId && isAt(task, 'cancelled');

/** Legacy tasks of the image page, which any poller may save. */
export function isLegacyMultiImageTask(task: GenerationTask): boolean {
  const { id, page, taskId, generationRoute, resultIndex, details, regenerateRequest: request } = task;
  return (
    page === 'multi_image' &&
    Boolean(taskId?.startsWith('image_')) &&
    !generationRoute &&
    resultIndex === undefined &&
    !details?.replaySourceTaskId &&
    (!request || (request.submitMethod === 'generation' && request.payload.client_request_id === id))
  );
}

const originalFolder = (task: GenerationTask) => task.details?.poseLegacyOriginalOutputDir || task.outputDir;

/** Whether two records are of the same pose request. Fields that only one has are ignored. */
export function isSamePoseTaskIdentity(a: GenerationTask, b: GenerationTask): boolean {
  const agree = (read: (task: GenerationTask) => unknown) => !read(a) || !read(b) || read(a) === read(b);
  return (
    a.id === b.id &&
    a.businessMode === b.businessMode &&
    a.page === b.page &&
    agree((task) => task.storageAccountScope) &&
    agree((task) => task.taskId) &&
    agree((task) => task.selectedClientModel) &&
    agree((task) => task.generationBatchId) &&
    agree(originalFolder) &&
    agree((task) => task.regenerateRequest && JSON.stringify(task.regenerateRequest))
  );
}
