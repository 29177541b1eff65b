import type { SetFormat, SetModel } from '../../../contracts/ecommerce-set/setModels';
import type { SetMode } from '../../../contracts/ecommerce-set/setModes';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { isSameJson } from '../../../contracts/values/records';
import { nowText } from '../../../contracts/values/stamps';
import type { Message } from '../../ui/Tone';
import type { SetRequestKind } from '../replies/setFailureMessage';

/** The settings by which two requests count as equal. */
export interface SetSpec {
  kind: SetRequestKind;
  mode: SetMode;
  imageCount: number;
  outputRatio: string;
  /** The tokens of the product images. */
  references: readonly string[];
  selectedModel: SetModel;
  resolution: string;
  format: SetFormat;
  /** Empty for an analysis. */
  items: readonly EcommerceSetItem[];
  /** The pictures of an analysis, see `photosOf`. */
  photos?: readonly string[];
  /** What an analysis is told beside its pictures. */
  notes?: string;
}

/** A request that may still run on the service. Only earlier versions stored those of kind "generation". */
export interface EcommerceSetPendingRequest extends SetSpec {
  version: 1;
  ownerKey: string;
  /** `deferred`: nobody polls it in the foreground. `completed_analysis`: the outcome is in `analysisSnapshot`. */
  status: 'submitting' | 'polling' | 'query_interrupted' | 'deferred' | 'completed_analysis';
  clientRequestId: string;
  /** The page that follows it. A generation has none. */
  businessMode?: BusinessMode;
  /** The prompts of all rows when an analysis was started. */
  prompts?: readonly string[];
  taskId?: string;
  startedAt: number;
  /** The end of the foreground wait. */
  deadlineAt: number;
  analysisSnapshot?: unknown;
  analysisId?: string;
  /** A generation's record in the task list. */
  localTaskId?: string;
  outputDir?: string;
}

export const SET_TASK_WAIT_MS = 300_000;
/** An analysis can't be looked up by its request id, so one whose reply was lost blocks equal ones this long. */
export const LOST_REQUEST_MS = paidCalls.others.lostAfterMs;

/** Earlier versions stored requests without their market. */
export const isOfMarket = (
  page: { businessMode: BusinessMode },
  { businessMode = page.businessMode }: Pick<EcommerceSetPendingRequest, 'businessMode'>,
): boolean => businessMode === page.businessMode;

export const taskIdOf = (request: unknown): string => recordText(request, ['taskId', 'task_id']);

/** The settings of the images are no part of an analysis, which holds for all of them. */
const specText = (spec: SetSpec): string =>
  JSON.stringify([
    spec.kind,
    spec.mode,
    spec.imageCount,
    spec.references,
    spec.kind === 'generation' && [
      spec.outputRatio,
      spec.selectedModel,
      spec.resolution,
      spec.format,
      spec.items,
    ],
  ]);

/** A stored request that names no photos or notes may be for the same ones. */
export const sameSetSpec = (a: SetSpec, b: SetSpec): boolean =>
  specText(a) === specText(b) &&
  (!a.photos || !b.photos || isSameJson(a.photos, b.photos)) &&
  (a.notes === undefined || b.notes === undefined || a.notes === b.notes);

export const ecommercePendingWithTask = (
  request: EcommerceSetPendingRequest,
  taskId: string,
  stoppedWaiting: boolean,
): EcommerceSetPendingRequest => ({
  ...request,
  taskId: taskId.trim() || undefined,
  status: stoppedWaiting ? 'deferred' : 'polling',
});

export const failedEcommerceStatus = (said: Message) => ({ status: 'failed', said });

export function ecommercePendingAction(request: EcommerceSetPendingRequest | null) {
  if (!request) return 'none';
  if (String(request.status).toLowerCase() !== 'deferred') return 'cancel_wait';
  return taskIdOf(request) ? 'resume' : 'release';
}

/** Not one whose reply was lost. */
export const isAnalysing = (request: EcommerceSetPendingRequest | null): boolean =>
  request?.kind === 'analysis' && ecommercePendingAction(request) !== 'release';

/** Without an answer it can't be looked up either, so the same request waits until it can no longer arrive. */
export function lostRequestMessage({ startedAt }: EcommerceSetPendingRequest): string {
  const end = new Date(startedAt + LOST_REQUEST_MS + 59_999);
  return `提交结果尚未确认，客户端不会重复提交；${nowText(end).slice(0, 5)} 后可重新提交`;
}

export const isExpiredLostRequest = (request: EcommerceSetPendingRequest, now: number): boolean =>
  !taskIdOf(request) && !(now - request.startedAt < LOST_REQUEST_MS);
