/*
 * Sends pose-change requests, either a single one or a batch with one request per output. Both
 * ways check their drafts first, give each request a fresh id and go through sendPoseRequest,
 * which fetches a quote unless the model is the direct one, and hands the request to the pending
 * store. A batch reports each output's steps through a callback instead of returning receipts,
 * while a single request returns a task or throws.
 */
import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import {
  isValidPoseSource,
  type PoseChangeDraft,
  preflightPoseDraft,
} from '../../../../contracts/pose/buildPoseSubmitBody';
import type { PoseTask } from '../../../../contracts/pose/PoseTask';
import {
  DIRECT_POSE_MODEL,
  type PoseCapabilities,
  type PoseSource,
  type PoseSubmitReceipt,
} from '../../../../contracts/pose/poseRequests';
import type { ApiClient } from '../../../api/ApiClient';
import { randomUuid } from '../../../base/requestIds';
import type { PosePendingStore, PoseRequest } from './createPosePendingStore';
import type { PoseEntryFields } from './posePendingJournal';
import { poseSourceKey } from './poseSources';

export interface PoseSubmitter {
  api: Pick<ApiClient, 'quotePose'>;
  pending: PosePendingStore;
  capabilities: PoseCapabilities;
  outputDir: string;
  /** Once false, no further request leaves. */
  isCurrent(): boolean;
}

export interface PoseBatchProgress {
  clientRequestId: string;
  source?: PoseSource;
  batchId: string;
  batchIndex: number;
  status: 'quoting' | 'submitting' | 'accepted' | 'failed';
  mainTaskId?: string;
  error?: unknown;
}

/** Quotes the request when its model needs it, and sends it. Null when the submitter stopped before sending. */
export async function sendPoseRequest(
  { api, pending, capabilities, outputDir, isCurrent }: PoseSubmitter,
  request: PoseRequest,
  place: PoseEntryFields = {},
  onStep?: (step: 'quoting' | 'submitting') => void,
): Promise<PoseSubmitReceipt | null> {
  // Stopping is no error: callers get null and must tell it from a receipt.
  if (!isCurrent()) return null;
  // The submitter's directory comes last and so replaces one given in `place`.
  const fields = { ...place, outputDir };
  if (request.modelId === DIRECT_POSE_MODEL) {
    onStep?.('submitting');
    return pending.submitDirect(request, capabilities, fields);
  }
  onStep?.('quoting');
  const quote = await api.quotePose(request);
  // Asked again because the submitter may have stopped while the quote was under way; past this
  // point the request is handed over.
  if (!isCurrent()) return null;
  onStep?.('submitting');
  return pending.submit(request, capabilities, quote, fields);
}

function assertSendable(draft: PoseChangeDraft, capabilities: PoseCapabilities): void {
  const problem = preflightPoseDraft(draft, capabilities);
  if (problem) throw new UserRefusal(problem);
}

/** Sends one request outside any batch, and returns the task as it is known on acceptance. */
export async function submitSinglePose(
  submitter: PoseSubmitter,
  draft: PoseChangeDraft,
): Promise<PoseTask | null> {
  assertSendable(draft, submitter.capabilities);
  const receipt = await sendPoseRequest(submitter, { ...draft, clientRequestId: randomUuid() });
  if (!receipt) return null;
  // The receipt tells of no progress yet, so the task starts as queued, with its single subtask
  // under the main task's id.
  const outcome = { status: 'queued', chargedPoints: receipt.chargedPoints, refundedPoints: '' };
  const subTasks = [{ subTaskId: receipt.mainTaskId, ...outcome }];
  return { ...receipt, ...outcome, mode: draft.mode, estimatedGenerationPoints: '', subTasks };
}

const BATCH_LIMITS = {
  image: { most: 10, refusal: '每个姿势须对应一个独立任务' },
  smart: { most: 5, refusal: '智能换姿张数或姿势来源无效' },
  text: { most: 4, refusal: '成品张数无效' },
};

/** One draft of count 1 for each output. */
function splitBatch(draft: PoseChangeDraft): PoseChangeDraft[] {
  const { mode, count, conditionKind } = draft;
  const sources = mode === 'text' ? undefined : draft.poseSources;
  // The number of poses decides when there are any listed. Without a list, image gets 0 and is
  // always refused, smart gets 1, and text its own count. So smart with count 3 and no poses
  // fails, as 1 is not 3.
  const outputs = sources?.length ?? { image: 0, smart: 1, text: count }[mode];
  if (!Number.isInteger(count) || count < 1 || count > BATCH_LIMITS[mode].most || count !== outputs) {
    throw new UserRefusal(BATCH_LIMITS[mode].refusal);
  }
  if (!sources) return Array.from({ length: count }, () => ({ ...draft, count: 1 }));
  const areValid = sources.every((source) => isValidPoseSource(source, conditionKind));
  // Two equal poses would give two requests for the same picture: 3 sources with 2 distinct keys
  // are refused.
  if (!areValid || new Set(sources.map(poseSourceKey)).size < count)
    throw new UserRefusal('姿势参考图不能重复或缺失');
  return sources.map((source) => ({ ...draft, count: 1, poseSources: [source] }));
}

/** Sends one request per output, all at once. A failure stops no other request, and none is retried. */
export async function submitPoseBatch(
  submitter: PoseSubmitter,
  draft: PoseChangeDraft,
  fields: PoseEntryFields,
  onProgress: (progress: PoseBatchProgress) => void,
): Promise<void> {
  const items = splitBatch(draft);
  // All items are checked before the first is sent, so one bad item refuses the batch while
  // nothing has left.
  for (const item of items) assertSendable(item, submitter.capabilities);
  const batchId = randomUuid();
  await Promise.all(
    items.map(async (item, batchIndex) => {
      // Made here rather than in sendPoseRequest, so that progress reports and the request carry
      // the same id.
      const clientRequestId = randomUuid();
      const place = { clientRequestId, source: item.poseSources?.[0], batchId, batchIndex };
      try {
        const receipt = await sendPoseRequest(
          submitter,
          { ...item, clientRequestId },
          { ...fields, batchId, batchIndex },
          (status) => onProgress({ ...place, status }),
        );
        // An output stopped before sending gets no closing report; its last status may be
        // `quoting`, or it has none.
        if (receipt) onProgress({ ...place, status: 'accepted', mainTaskId: receipt.mainTaskId });
      } catch (error) {
        // Caught per item, because a rejection would end the wait of Promise.all while other
        // requests are still running.
        onProgress({ ...place, status: 'failed', error });
      }
    }),
  );
}
