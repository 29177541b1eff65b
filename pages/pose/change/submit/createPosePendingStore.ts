import { UserRefusal } from '../../../../contracts/errors/customerMessage';
import { buildPoseSubmitBody, type PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import type { PoseTask } from '../../../../contracts/pose/PoseTask';
import {
  DIRECT_POSE_MODEL,
  type PoseCapabilities,
  type PoseQuote,
  type PoseSubmitBody,
  type PoseSubmitReceipt,
} from '../../../../contracts/pose/poseRequests';
import { paidCalls } from '../../../../contracts/values/paidCalls';
import type { ApiClient } from '../../../api/ApiClient';
import { isReuploadRequired } from '../../../api/uploads/uploadFailures';
import { makeScopeGuard } from '../../../base/makeScopeGuard';
import { surroundings } from '../../../base/surroundings';
import {
  hasStatus,
  isFreeRefusal,
  isPosePrecheckRejected,
  isPoseQuoteChanged,
  RECONNECTING,
} from './poseErrors';
import {
  openPosePendingJournal,
  type PoseEntryFields,
  type PosePendingEntry,
  requestIdOf,
} from './posePendingJournal';

interface PendingStoreOptions {
  accountScope: string;
  api: Pick<ApiClient, 'submitPose' | 'findPoseTaskByRequest' | 'uploadPoseAsset'>;
  /** Called after every write of the journal. */
  onChange?: () => void;
}

const OUTAGE_MS = 5 * 60_000;

export type PoseRequest = PoseChangeDraft & { clientRequestId: string };
export type PosePendingStore = ReturnType<typeof createPosePendingStore>;

/** The only place that pose-change requests leave from: each is journalled first, and sent at most once. */
export function createPosePendingStore({ accountScope, api, onChange }: PendingStoreOptions) {
  if (!accountScope.trim()) throw new UserRefusal('未确认当前账号');
  const journal = openPosePendingJournal(accountScope, onChange);
  const isCurrent = makeScopeGuard(accountScope);
  /** Asset ids of the photos uploaded since the client was started. The service may have deleted older ones. */
  const uploaded = new Set<string>();

  function assertAccount(): void {
    if (!isCurrent()) throw new UserRefusal('账号已切换');
  }

  function accept(entry: PosePendingEntry, task: Pick<PoseTask, 'mainTaskId' | 'queryRoute'>): void {
    assertAccount();
    const { mainTaskId, queryRoute = entry.queryRoute } = task;
    // Its photo may have been renamed meanwhile.
    const stored = journal.find(requestIdOf(entry)) ?? entry;
    journal.put({ ...stored, status: 'accepted', mainTaskId, queryRoute });
  }

  /** Records the refusals that prove that nothing was admitted; any other failure leaves the entry open. */
  function refuse(entry: PosePendingEntry, error: unknown): never {
    const { clientRequestId, customerAssetId } = entry.body;
    if (isFreeRefusal(error, clientRequestId)) journal.endRefused(clientRequestId);
    if (isReuploadRequired(error)) {
      uploaded.delete(customerAssetId);
      throw new UserRefusal('服务端已没有这张模特图，未提交；再次点击会重新上传', { cause: error });
    }
    if (!isPoseQuoteChanged(error)) throw error;
    if (entry.body.modelId === DIRECT_POSE_MODEL) throw new UserRefusal(RECONNECTING, { cause: error });
    journal.put({ ...entry, status: 'quote_changed' });
    throw new UserRefusal('报价已变化，未提交；再次点击立即生成，即按新报价提交');
  }

  async function send(body: PoseSubmitBody, fields: PoseEntryFields = {}): Promise<PoseSubmitReceipt> {
    assertAccount();
    if (journal.find(body.clientRequestId)) throw new UserRefusal('该任务正在处理中');
    const entry: PosePendingEntry = { status: 'submit_unknown', body, ...fields, sentAt: surroundings.now() };
    journal.put(entry);
    const receipt = await api.submitPose(body).catch((error) => refuse(entry, error));
    if (!receipt.mainTaskId) throw new UserRefusal('提交回执缺少任务标识');
    accept(entry, receipt);
    return receipt;
  }

  /**
   * The service doesn't know the request. A lookup can overtake it, so that counts only after a long time; and in an
   * outage a gateway gives the same answer to everything, so it has to last.
   */
  function recordMiss(entry: PosePendingEntry, askedAt: number): void {
    const { status, sentAt = Infinity, missedAt = Infinity } = entry;
    if (status !== 'submit_unknown') return;
    // A time in the future means that the clock was set back: the wait restarts.
    if (sentAt > askedAt || missedAt > askedAt)
      journal.put({ ...entry, sentAt: Math.min(sentAt, askedAt), missedAt: askedAt });
    else if (askedAt - sentAt >= paidCalls.poseChange.lostAfterMs && askedAt - missedAt >= OUTAGE_MS)
      journal.put({ ...entry, status: 'missing' });
  }

  return {
    read: journal.read,
    readAll: journal.readAll,
    find: journal.find,
    clear: journal.clear,

    /** The asset id of a model photo, which is uploaded if the service may not have it. */
    async photoAsset(photo: File, known = ''): Promise<string> {
      if (uploaded.has(known)) return known;
      const { assetId } = await api.uploadPoseAsset('customer', photo);
      uploaded.add(assetId);
      if (known && known !== assetId) journal.renamePhoto(known, assetId);
      return assetId;
    },

    async submit(
      request: PoseRequest,
      capabilities: PoseCapabilities,
      quote: PoseQuote,
      fields?: PoseEntryFields,
    ) {
      if (request.modelId === DIRECT_POSE_MODEL) throw new UserRefusal('3.5 请直接提交生成');
      if (quote.modelId !== request.modelId || !quote.pricingKey) {
        throw new UserRefusal('报价与当前模型不一致，请重新确认');
      }
      return send(buildPoseSubmitBody({ ...request, pricingKey: quote.pricingKey }, capabilities), fields);
    },

    async submitDirect(request: PoseRequest, capabilities: PoseCapabilities, fields?: PoseEntryFields) {
      if (request.modelId !== DIRECT_POSE_MODEL) throw new UserRefusal('当前模型需要服务端报价');
      return send(buildPoseSubmitBody(request, capabilities), fields);
    },

    /** Looks a request up by its id. Null while the service has no task for it, which may end it as `missing`. */
    async recover(requestId: string): Promise<PoseTask | null> {
      const entry = journal.find(requestId);
      if (!entry || entry.status === 'quote_changed') return null;
      assertAccount();
      // The answer may come much later: the computer can sleep meanwhile.
      const askedAt = surroundings.now();
      const task = await api.findPoseTaskByRequest(requestId).catch((error) => {
        assertAccount();
        if (hasStatus(error, 404)) {
          recordMiss(journal.find(requestId) ?? entry, askedAt);
          return null;
        }
        if (journal.find(requestId)?.mainTaskId || !isPosePrecheckRejected(error)) throw error;
        journal.clear(requestId);
        throw new UserRefusal('原请求未受理，未开始扣点；请检查后重新生成', { cause: error });
      });
      if (!task) return null;
      if (!task.mainTaskId) throw new UserRefusal('任务查询回执缺少标识');
      accept(entry, task);
      return task;
    },
  };
}
