/*
 * Turns unknown service replies into typed pose capabilities, quotes, submit receipts and tasks,
 * or refuses them. Small validators for points, ids and addresses are shared by the readers, which
 * throw a refusal on a bad value instead of repairing it. Generic generation receipts accept
 * snake_case and camelCase names and are rebuilt into a one-output pose task, while native pose
 * tasks pass through almost unchanged. Status words from the generic service are reduced to a
 * small set, with needs_reconcile for whatever can't be settled yet.
 */
import { UserRefusal } from '../errors/customerMessage';
import { hasLogin, parseWebAddress } from '../values/addresses';
import { isNonBlankText } from '../values/fieldText';
import { asPlainObject, isSameJson, type PlainRecord, record } from '../values/records';
import { isQueuedPoseTaskId, type PoseChangeMode, type PoseTask } from './PoseTask';
import {
  DIRECT_POSE_MODEL,
  type PoseCapabilities,
  type PoseQuote,
  type PoseResultAccess,
  type PoseSubmitReceipt,
} from './poseRequests';

export const invalidPoseReceipt = () => new UserRefusal('姿势任务回执无效');

/**
 * Accepts "0" and "12.50"; refuses signs, exponents, leading zeros such as "007" and a bare ".5".
 */
const isDecimalText = (value: unknown): value is string =>
  typeof value === 'string' && /^(?:0|[1-9]\d*)(?:\.\d+)?$/.test(value);

export function requirePoseReceiptObject(value: unknown): PlainRecord {
  const receipt = record(value);
  if (!receipt) throw invalidPoseReceipt();
  return receipt;
}

/**
 * Text is returned as it came, so "0.30" keeps its last zero; a number 0.3 becomes "0.3".
 */
export function pointsString(value: unknown): string {
  if (typeof value === 'number' && Number.isFinite(value) && value >= 0) return String(value);
  if (isDecimalText(value)) return value;
  throw invalidPoseReceipt();
}

/**
 * A missing amount becomes empty text, which keeps it apart from a real zero. A malformed one
 * still throws.
 */
export const optionalPointsString = (value: unknown): string =>
  value === undefined || value === null ? '' : pointsString(value);

function requirePoseTaskId(value: unknown): string {
  if (!isNonBlankText(value)) throw invalidPoseReceipt();
  return value;
}

/**
 * Demands https and refuses addresses with a login or a fragment.
 */
export function isPoseResultUrl(value: unknown): value is string {
  const url = parseWebAddress(value);
  return url?.protocol === 'https:' && !hasLogin(url) && url.hash === '';
}

function assertPoseResultUrl(value: unknown): string {
  if (!isPoseResultUrl(value)) throw invalidPoseReceipt();
  return value;
}

/**
 * Checks that ratios and counts are arrays but not what they hold; the capability filter later
 * keeps just the values it knows.
 */
function isModelOption(value: unknown): boolean {
  const { generationMode, sizeTier, aspectRatios, countValues } = asPlainObject(value);
  return (
    (generationMode === 'standard' || generationMode === 'pro') &&
    (sizeTier === '1K' || sizeTier === '2K' || sizeTier === '4K') &&
    Array.isArray(aspectRatios) &&
    Array.isArray(countValues)
  );
}

function isModel(value: unknown): boolean {
  const { modelId, displayName, options } = asPlainObject(value);
  const isNamed = typeof modelId === 'string' && typeof displayName === 'string';
  return isNamed && Array.isArray(options) && options.every(isModelOption);
}

/** Drops the models whose requests this client can't build. */
export function readPoseCapabilities(reply: unknown, mode: PoseChangeMode): PoseCapabilities {
  // The answer must be for the mode that was asked. One malformed model refuses the whole reply,
  // whereas a well-formed model that this client can't use is merely left out.
  const { mode: answered, models } = asPlainObject(reply);
  if (answered !== mode || !Array.isArray(models) || !models.every(isModel)) {
    throw new UserRefusal('姿势模型能力回执无效');
  }
  const capabilities = reply as PoseCapabilities;
  return {
    ...capabilities,
    models: capabilities.models.filter(
      ({ modelId, modelRevision }) =>
        modelId !== 'image_vessa3_1' && (modelId !== DIRECT_POSE_MODEL || modelRevision === 2),
    ),
  };
}

/**
 * The quote must name the requested model. Depth points are compared as a number, so "0" and
 * "0.00" both pass and any real depth charge is refused.
 */
export function readPoseQuote(reply: unknown, modelId: string): PoseQuote {
  const quote = asPlainObject(reply);
  const isValid =
    quote.modelId === modelId &&
    isNonBlankText(quote.pricingKey) &&
    typeof quote.expiresAt === 'string' &&
    isDecimalText(quote.estimatedGenerationPoints) &&
    isDecimalText(quote.depthPointsDue) &&
    Number(quote.depthPointsDue) === 0;
  if (!isValid) throw new UserRefusal('姿势报价回执无效');
  return reply as PoseQuote;
}

export function readPoseResultAccess(reply: unknown): PoseResultAccess {
  const { url, expiresInSeconds: seconds } = asPlainObject(reply);
  // The lifetime must be a whole number of seconds from 1 to 300.
  const isShortLived =
    typeof seconds === 'number' && Number.isInteger(seconds) && seconds >= 1 && seconds <= 300;
  if (!isPoseResultUrl(url) || !isShortLived) throw new UserRefusal('姿势结果访问回执无效');
  return { url, expiresInSeconds: seconds };
}

/**
 * Points are required here, unlike in task receipts: a submit reply without a charge is refused.
 */
export function readPoseSubmitReceipt(reply: unknown): PoseSubmitReceipt {
  const receipt = requirePoseReceiptObject(reply);
  // Flags that are absent don't count as a refusal; an explicit false does.
  if (receipt.allowed === false || receipt.success === false) throw invalidPoseReceipt();
  const mainTaskId = requirePoseTaskId(receipt.task_id ?? receipt.taskId);
  const isV2 = receipt.model_id === DIRECT_POSE_MODEL;
  // Rebuilds the path this client will query. For the direct model and task v2_1 it is
  // /client/generation-v2/tasks/v2_1.
  const path = `/client/generation${isV2 ? '-v2' : ''}/tasks/${encodeURIComponent(mainTaskId)}`;
  // The direct model must state its path. Other models may omit it, but a path that differs from
  // the expected one is refused in either case.
  if (receipt.query_path !== path && (isV2 || receipt.query_path !== undefined)) throw invalidPoseReceipt();
  const chargedPoints = pointsString(receipt.charged_points ?? receipt.chargedPoints);
  return { mainTaskId, chargedPoints, ...(isV2 && { queryRoute: 'v2' }) };
}

/**
 * The digits cover services that send the status as a number, since the lookup compares text.
 */
const STATUS_WORDS = {
  queued: ['0', 'queued', 'pending', 'submitted'],
  processing: ['1', 'running', 'processing', 'generating'],
  completed: ['2', 'completed', 'complete', 'success', 'succeeded'],
  submission_unknown: ['submission_unknown'],
  failed: ['3', 'failed', 'failure', 'error', 'timeout_refunded'],
};

/** A finished task without a result, and any unknown word, must be queried again. */
export function poseTaskStatus(status: unknown, hasResult: boolean): string {
  // A missing status becomes an empty word, which no list holds; " Success " becomes "success".
  const word = String(status ?? '')
    .trim()
    .toLowerCase();
  const [known] = Object.entries(STATUS_WORDS).find(([, words]) => words.includes(word)) ?? [];
  // "success" without a result address gives needs_reconcile, and with one gives completed.
  return !known || (known === 'completed' && !hasResult) ? 'needs_reconcile' : known;
}

/**
 * The images field and the results field may both be present, but must then hold the same list. No
 * field or an empty list gives undefined, and more than one address is refused.
 */
function singleResultUrl(receipt: PlainRecord): string | undefined {
  const images = receipt.image_urls;
  const results = receipt.result_urls ?? receipt.resultUrls;
  const urls = images ?? results ?? [];
  // Without a results field the list is compared with itself, so a lone images field passes.
  const differ = !isSameJson(urls, results ?? urls);
  if (differ || !Array.isArray(urls) || urls.length > 1) throw invalidPoseReceipt();
  return urls.map(assertPoseResultUrl)[0];
}

/** Converts the receipt of a generic generation task, which has exactly one output. */
export function poseTaskFromReceipt(taskId: string, reply: unknown): PoseTask {
  const receipt = requirePoseReceiptObject(reply);
  // A receipt without an id is taken to be about the task asked for; one that names another task
  // is refused.
  if ((receipt.task_id ?? receipt.taskId ?? taskId) !== taskId) throw invalidPoseReceipt();
  const url = singleResultUrl(receipt);
  // Shared by the task and its single subtask, so both report the same status and points.
  const outcome = {
    status: poseTaskStatus(receipt.status ?? receipt.task_status ?? receipt.state, url !== undefined),
    chargedPoints: optionalPointsString(receipt.charged_points ?? receipt.chargedPoints),
    refundedPoints: optionalPointsString(receipt.refunded_points ?? receipt.refundedPoints),
  };
  return {
    mainTaskId: taskId,
    mode: 'image',
    estimatedGenerationPoints: optionalPointsString(receipt.estimated_points ?? receipt.estimatedPoints),
    ...outcome,
    subTasks: [{ subTaskId: taskId, ...outcome, ...(url && { genericResultUrl: url }) }],
  };
}

/**
 * A shallow check: the id and the subtask array are verified, while the other fields stay as the
 * service sent them.
 */
export function isNativePoseTask(reply: unknown): reply is PoseTask {
  const { mainTaskId, subTasks } = asPlainObject(reply);
  return typeof mainTaskId === 'string' && Array.isArray(subTasks);
}

/** A queued task that may not be sent again and needs support is under manual review. */
export function readNativePoseTask(taskId: string, reply: unknown): PoseTask {
  if (!isNativePoseTask(reply) || reply.mainTaskId !== taskId) throw invalidPoseReceipt();
  // Strict comparisons, so a missing flag does not put a task under review.
  const needsReview = reply.canResubmit === false && reply.requiresSupport === true;
  if (!isQueuedPoseTaskId(taskId) || reply.status !== 'needs_reconcile' || !needsReview) return reply;
  const status = 'submission_unknown';
  // Builds new subtasks and leaves the reply untouched. Subtasks with another status, such as
  // completed, keep it.
  const subTasks = reply.subTasks.map((item) =>
    item.status === 'needs_reconcile' ? { ...item, status } : item,
  );
  return { ...reply, status, subTasks };
}
