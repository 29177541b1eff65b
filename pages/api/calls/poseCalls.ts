/*
 * Quotes, submits and follows pose changes, which live behind several routes with different reply
 * shapes. Most models are quoted first and submitted with the pricing key; the direct model skips
 * the quote and is tracked on the v2 route. Replies are matched to their request before they are
 * read as receipts, and a task's `queryRoute` should be passed back when it is queried again. The
 * history joins two sources under one cursor that remembers the progress of both.
 */
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isForOtherRequest } from '../../../contracts/errors/unknownOutcome';
import {
  type PoseChangeMode,
  type PoseHistoryItem,
  type PoseTask,
  poseResultAccessPath,
  poseWireRequestId,
} from '../../../contracts/pose/PoseTask';
import {
  formatPoseHistoryCursor,
  mergePoseHistory,
  parsePoseHistoryCursor,
  poseHistoryFromAccountHistory,
} from '../../../contracts/pose/poseHistory';
import {
  invalidPoseReceipt,
  isNativePoseTask,
  poseTaskFromReceipt,
  readNativePoseTask,
  readPoseCapabilities,
  readPoseQuote,
  readPoseResultAccess,
  readPoseSubmitReceipt,
} from '../../../contracts/pose/poseReceipts';
import {
  DIRECT_POSE_MODEL,
  type PoseQuoteRequest,
  type PoseSubmitBody,
  type PoseSubmitReceipt,
  poseWireBody,
} from '../../../contracts/pose/poseRequests';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import type { ServiceConnection } from '../transport/ServiceConnection';
import { accountCalls } from './accountCalls';
import { legacyCalls } from './legacyCalls';
import { normalizeTaskReceipt } from './normalizeTaskReceipt';
import { nullWhenMissing, withQuery } from './poseAssetCalls';

/** The service has the request but has not admitted it yet. */
const isHeld = (reply: PlainRecord) => reply.status === 'needs_reconcile' && reply.task_id === null;

/** Quotes, submissions, tasks and history of pose changes. */
export const poseCalls = (service: ServiceConnection) => {
  const { queryTask } = legacyCalls(service);
  const { fetchAccountHistory } = accountCalls(service);

  async function queryV2Task(taskId: string): Promise<PoseTask> {
    const receipt = asPlainObject(await queryTask(taskId, 'v2', DIRECT_POSE_MODEL));
    const data = asPlainObject(receipt.data);
    // Lifts the fields of `data` to the top level under the id that was asked for. The outer
    // charge wins, even when it is 0; the one in `data` is used only if the outer is null or
    // absent.
    const flat = { ...data, task_id: taskId, charged_points: receipt.charged_points ?? data.charged_points };
    return { ...poseTaskFromReceipt(taskId, flat), queryRoute: 'v2' };
  }

  return {
    async getPoseCapabilities(mode: PoseChangeMode, conditionKind?: 'mannequin') {
      const path = withQuery('/client/pose/capabilities', { mode, conditionKind });
      return readPoseCapabilities(await service.get(path, { timeoutMs: 15_000 }), mode);
    },

    async quotePose(request: PoseQuoteRequest) {
      const { mode, modelId, count, sizeTier, generationMode, aspectRatio, conditionKind } = request;
      if (modelId === DIRECT_POSE_MODEL) throw new UserRefusal('3.5 姿势任务请直接提交生成');
      // An empty ratio becomes undefined, so it is not quoted as a value of its own.
      const optional = { aspectRatio: aspectRatio || undefined, conditionKind };
      // Callers may pass a whole submit body; picking the fields keeps the prompt and the request
      // id out of the quote.
      const body = { mode, modelId, count, sizeTier, generationMode, ...optional };
      return readPoseQuote(await service.post('/client/pose/quote', body, { timeoutMs: 30_000 }), modelId);
    },

    async submitPose(request: PoseSubmitBody): Promise<PoseSubmitReceipt> {
      const isDirect = request.modelId === DIRECT_POSE_MODEL;
      if (!isDirect && !request.pricingKey?.trim()) throw new UserRefusal('报价已失效，请重新确认');
      const headers = isDirect ? undefined : { 'X-Pose-Durable-Admission': 'v1' };
      // The reply stays in its envelope because the request id and the held state are read from
      // its top level, and the error for a held request carries it whole.
      const options = { headers, timeoutMs: paidCalls.poseChange.limitMs, unwrap: false };
      const reply = await service.post('/client/pose/generate', poseWireBody(request), options);
      const fields = asPlainObject(reply);
      const requestId = poseWireRequestId(request.clientRequestId);
      const namesRequest = fields.client_request_id === requestId;
      // Must come before the receipt is read, since a held request has no task id yet. It is
      // reported as unconfirmed, not as refused, because the service does have the request.
      if (namesRequest && isHeld(fields))
        throw new ApiRequestError(202, reply, { text: '正在恢复连接', reason: 'unconfirmed' });
      // For the direct model a missing request id is enough to refuse the reply. For the others,
      // `isForOtherRequest` decides.
      if ((isDirect && !namesRequest) || isForOtherRequest(reply, requestId))
        throw new UserRefusal('任务回执暂未同步');
      // Quoted models answer in the legacy shape, which is flattened first; that step throws if
      // the reply contradicts itself.
      return readPoseSubmitReceipt(isDirect ? reply : normalizeTaskReceipt(reply));
    },

    /** Null while the service holds the request without a task; a request that it doesn't know is a 404. */
    async findPoseTaskByRequest(clientRequestId: string): Promise<PoseTask | null> {
      const path = `/client/pose/tasks/by-request/${encodeURIComponent(clientRequestId)}`;
      const reply = await service.get(path, { unwrap: false });
      // A native task is returned as it is. Whatever else arrives must be a submit receipt that
      // names exactly this request.
      if (isNativePoseTask(reply)) return reply;
      const fields = asPlainObject(reply);
      if (fields.client_request_id !== poseWireRequestId(clientRequestId)) throw invalidPoseReceipt();
      if (isHeld(fields)) return null;
      const { mainTaskId, chargedPoints, queryRoute } = readPoseSubmitReceipt(reply);
      // A receipt without a status still proves that the task exists, so it counts as submitted.
      const task = poseTaskFromReceipt(mainTaskId, { status: fields.status ?? 'submitted', chargedPoints });
      return queryRoute ? { ...task, queryRoute } : task;
    },

    async queryPoseTask(taskId: string, queryRoute?: 'v2'): Promise<PoseTask> {
      // Either sign is enough, so a stored `v2_` id works without its route.
      if (queryRoute === 'v2' || taskId.startsWith('v2_')) return queryV2Task(taskId);
      // Both handlers belong to one `then`, so only a failed query can turn into null. An error
      // from reading the receipt goes to the caller and doesn't start the second lookup.
      const task = await queryTask(taskId).then(
        (reply) => poseTaskFromReceipt(taskId, reply),
        nullWhenMissing,
      );
      if (task) return task;
      return readNativePoseTask(
        taskId,
        await service.get(`/client/pose/tasks/${encodeURIComponent(taskId)}`),
      );
    },

    getPoseResultAccess: async (taskId: string, subTaskId: string) =>
      readPoseResultAccess(await service.get(poseResultAccessPath(taskId, subTaskId))),

    async listPoseTasks(cursor = ''): Promise<{ items: PoseHistoryItem[]; nextCursor: string }> {
      const { genericOffset, genericDone, legacyCursor, legacyDone } = parsePoseHistoryCursor(cursor);
      const listPath = withQuery('/client/pose/tasks', { limit: 20, cursor: legacyCursor });
      // Both sources are asked at once, except one that the cursor marks as finished. A 404 from
      // the pose list counts as an empty last page, while another failure of either source rejects
      // the whole page.
      const [accountHistory, taskList] = await Promise.all([
        genericDone ? { items: [], total: 0 } : fetchAccountHistory(50, genericOffset),
        legacyDone ? null : service.strict.get(listPath).catch(nullWhenMissing),
      ]);
      const generic = poseHistoryFromAccountHistory(accountHistory, genericOffset);
      const { items, nextCursor } = asPlainObject(taskList);
      // Each source keeps its own position. If the account history is finished and the pose list
      // returned the cursor 20, the next call asks only the pose list, from 20 on.
      return {
        items: mergePoseHistory([...generic.items, ...(Array.isArray(items) ? items : [])]),
        nextCursor: formatPoseHistoryCursor({
          genericOffset: generic.nextOffset,
          genericDone: !generic.hasMore,
          legacyCursor: String(nextCursor || ''),
          legacyDone: !nextCursor,
        }),
      };
    },
  };
};
