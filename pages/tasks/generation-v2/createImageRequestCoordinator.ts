import { apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isFinalRefusal, wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import {
  requireGenerationV2EcommerceManualCapability,
  requireGenerationV2ImageSelection,
} from '../../../contracts/generation-v2/capabilityOptions';
import type { GenerationV2Capabilities } from '../../../contracts/generation-v2/GenerationV2Capabilities';
import { generationV2ErrorCode } from '../../../contracts/generation-v2/taskReceipts';
import {
  assertReferenceUrlsFresh,
  PoseGenerationImageExpiredError,
} from '../../../contracts/pose/poseReferences';
import { paidCalls } from '../../../contracts/values/paidCalls';
import { sumPointsExact } from '../../../contracts/values/points';
import { isSameJson } from '../../../contracts/values/records';
import { outputFolderRefusal } from '../../api/outputFolders';
import { runWithConcurrency, settleWithConcurrency } from '../../base/runWithConcurrency';
import { assertReserve } from '../../base/storageReserve';
import { pageWide, surroundings } from '../../base/surroundings';
import { withTimeout } from '../../base/withTimeout';
import { applyTaskReceipt } from './applyTaskReceipt';
import type { ImageRequestContext } from './ImageRequestContext';
import { capabilityWorkflowOf } from './imageWorkflows';
import {
  isCloneBody,
  isSent,
  isUnsent,
  type PendingImageRequest,
  REFUSAL,
  REFUSAL_REASON,
  REFUSED_FOR_GOOD,
  referencesOf,
  requestBody,
} from './PendingImageRequest';
import { requestQuote } from './requestQuote';
import { tellPrice } from './shownPrices';
import { QUOTE_CHANGED, submitFailureMessage } from './submitFailureMessage';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

/** Quoted requests awaiting the user's confirmation. */
export interface QuoteReview {
  reviewKey: string;
  /** Exact, with two decimals. */
  totalPoints: string;
  tasks: PendingImageRequest[];
  /** Requests that got no price, when each is `alone`. */
  failures: { entry: PendingImageRequest; error: unknown }[];
}

/** Prices all requests, whether or not others fail. */
async function priceEach(
  entries: readonly PendingImageRequest[],
  price: (entry: PendingImageRequest) => Promise<PendingImageRequest>,
): Promise<{ priced: PendingImageRequest[]; failures: QuoteReview['failures'] }> {
  const answers = await settleWithConcurrency(entries, 4, price);
  return {
    priced: answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : [])),
    failures: entries.flatMap((entry, index) => {
      const answer = answers[index];
      return answer?.status === 'rejected' ? { entry, error: answer.reason } : [];
    }),
  };
}

const reviewCounter = pageWide(() => ({ last: 0 }));

/**
 * Quotes and sends v2 image requests; nothing else submits them. The journal, re-read before every step, limits
 * each to one submission: a request is stored before it is quoted and marked as possibly sent before it is
 * submitted, and a marked request is never sent again.
 */
export function createImageRequestCoordinator(
  context: ImageRequestContext & {
    /** Whether the form is still as it was at this revision. */
    isDraftCurrent(revision: number): boolean;
    /** Whether the draft isn't current because the user has stopped the order. */
    isStopped?(): boolean;
    readCapabilities(): Promise<GenerationV2Capabilities>;
    /** Each request is priced and sent whatever becomes of the others. Else nothing is sent unless all have a price. */
    isEachAlone?: boolean;
  },
) {
  const { api, list, report, texts, isDraftCurrent, isStopped, readCapabilities, isEachAlone } = context;
  let held: (QuoteReview & { revision: number }) | null = null;
  let isBusy = false;
  const isPose = list.workflow.page === 'pose_generation';
  const totalInvalid = texts?.totalInvalid ?? '生成金额格式无效，本次未提交';

  async function exclusive<Result>(operation: () => Promise<Result>): Promise<Result> {
    list.assertCurrent();
    if (isBusy) throw new UserRefusal('原操作正在进行，请勿重复提交');
    isBusy = true;
    try {
      return await operation();
    } finally {
      isBusy = false;
    }
  }

  const draftCheck = (revision: number) => () => {
    list.assertCurrent();
    if (!isDraftCurrent(revision)) {
      throw new UserRefusal('生成参数已变化，尚未提交；请重新点击生成', {
        reason: isStopped?.() ? 'refused' : 'outdated',
      });
    }
  };

  async function assertOffered(entries: readonly PendingImageRequest[]): Promise<void> {
    if (!globalThis.orvanta || entries.some(({ outputDir }) => !outputDir.trim())) {
      throw new UserRefusal('输出目录尚未就绪，本次未提交生成');
    }
    const refusal = entries.map(({ outputDir }) => outputFolderRefusal(outputDir)).find(Boolean);
    if (refusal) throw new UserRefusal(refusal);
    const capabilities = await readCapabilities();
    for (const body of entries.map(requestBody)) {
      const workflow = { page: list.workflow.page, workspace: String(body.workspace) };
      // An outfit is a clone or a plain poster, by its task type.
      const isPlainOutfit = workflow.page === 'outfit_batch' && !isCloneBody(body);
      requireGenerationV2ImageSelection(
        capabilities,
        isPlainOutfit ? 'poster' : capabilityWorkflowOf(workflow),
        body,
      );
      if ('input_mode' in body) requireGenerationV2EcommerceManualCapability(capabilities);
    }
  }

  function assertNotUnderWay(entries: readonly PendingImageRequest[]): void {
    if (entries.length === 0 || new Set(entries.map(({ id }) => id)).size < entries.length) {
      throw new UserRefusal('生成请求为空或重复');
    }
    const { page } = list.workflow;
    const hasSamePair = (stored: PendingImageRequest) =>
      entries.some(
        ({ id, generationBatchId, details }) =>
          id !== stored.id &&
          generationBatchId === stored.generationBatchId &&
          details?.outfitPairId === stored.details?.outfitPairId,
      );
    if (page === 'outfit_batch' && list.read().some(hasSamePair)) {
      throw new UserRefusal('该换装组合仍在处理中，系统会继续查询原任务');
    }
    const isOneOfThem = ({ id }: PendingImageRequest) => entries.some((entry) => entry.id === id);
    if (entries.some(isSent) || list.read().some((entry) => isSent(entry) && isOneOfThem(entry))) {
      throw new UserRefusal('本批原请求仍在自动恢复，不能重复提交同一批次');
    }
  }

  const quote = (entries: readonly PendingImageRequest[], revision: number): Promise<QuoteReview> =>
    exclusive(async () => {
      held = null;
      const assertWanted = draftCheck(revision);
      assertWanted();
      assertNotUnderWay(entries);
      await assertOffered(entries);
      assertWanted();
      const stored = list.write(
        entries.map((entry) => ({
          ...entry,
          status: '准备生成',
          progress: 0,
          message: '正在获取服务端报价',
          generationSubmissionState: 'unconfirmed',
          regenerateRequest: { submitMethod: 'generation-v2', payload: { ...requestBody(entry) } },
        })),
      );
      for (const entry of stored) report('awaiting_confirmation', entry);

      const price = async (entry: PendingImageRequest): Promise<PendingImageRequest> => {
        assertWanted();
        const estimatedPoints = await requestQuote(api, requestBody(entry));
        if (sumPointsExact([estimatedPoints]) === null) throw new UserRefusal(totalInvalid);
        return { ...entry, estimatedPoints, status: '准备提交', message: texts?.quoted ?? entry.message };
      };
      const { priced, failures } = isEachAlone
        ? await priceEach(stored, price)
        : { priced: await runWithConcurrency(stored, price), failures: [] };
      assertWanted();
      refuseNewPrices(priced);
      if (failures.length > 0 && priced.length === 0) {
        return { reviewKey: '', totalPoints: '', tasks: [], failures };
      }
      const totalPoints = sumPointsExact(priced.map(({ estimatedPoints }) => estimatedPoints));
      if (totalPoints === null) throw new UserRefusal(totalInvalid);
      const tasks = list.write(priced);
      reviewCounter().last += 1;
      const { accountScope, generation } = list.scope;
      const reviewKey = `${accountScope}:${generation}:review-${reviewCounter().last}`;
      held = { reviewKey, totalPoints, tasks, failures, revision };
      for (const entry of tasks) report('awaiting_confirmation', entry);
      return { ...structuredClone({ reviewKey, totalPoints, tasks }), failures };
    });

  /** The price beside the button can be minutes old. */
  function refuseNewPrices(priced: readonly PendingImageRequest[]): void {
    const news = priced.filter((entry) => tellPrice({ ...requestBody(entry) }, entry.estimatedPoints));
    if (news.length === 0) return;
    const message = texts?.quoteChanged ?? QUOTE_CHANGED;
    const changes = { generationSubmissionState: 'quote_changed', status: '报价变化', message } as const;
    for (const { id } of priced) report('quote_changed', list.update(id, changes));
    throw new UserRefusal(message);
  }

  /** Sends what was priced. A review can be confirmed once. */
  const confirm = (reviewKey: string): Promise<TaskLifecycleEvent[]> =>
    exclusive(async () => {
      if (held?.reviewKey !== reviewKey) {
        throw new UserRefusal('生成准备已失效，请重新点击生成或继续原请求');
      }
      const { tasks, revision } = held;
      const assertWanted = draftCheck(revision);
      assertWanted();
      // Each is checked again just before it is sent.
      const stored = isEachAlone
        ? list.read().filter((entry) => isUnsent(entry) && tasks.some(({ id }) => id === entry.id))
        : tasks.map(({ id }) => list.get(id));
      if (!isEachAlone && !isSameJson(stored, tasks)) {
        throw new UserRefusal(
          texts?.alreadyAccepted ?? '原请求记录已变化或已受理，不能重复提交；系统会继续查询',
        );
      }
      await assertOffered(stored);
      assertWanted();
      held = null;
      // Only starting a request depends on the form; a sent request is polled whatever the user does.
      return runWithConcurrency(
        stored,
        (entry) => {
          assertWanted();
          assertReserve();
          return send(entry, assertWanted);
        },
        isPose ? { concurrency: stored.length } : {},
      );
    });

  async function send(entry: PendingImageRequest, assertWanted: () => void): Promise<TaskLifecycleEvent> {
    const { id } = entry;
    const body = requestBody(entry);
    let mayHaveLeft = false;
    const beforeSend = (leaving: unknown) => {
      assertWanted();
      const stored = list.get(id);
      const text = JSON.stringify(body);
      const isSame = [leaving, requestBody(stored)].every((copy) => JSON.stringify(copy) === text);
      if (!isSame || stored.taskId || stored.generationSubmissionState !== 'unconfirmed') {
        throw new UserRefusal('原请求已受理或参数不一致，本次未提交');
      }
      if (isPose)
        assertReferenceUrlsFresh(
          referencesOf(body).flatMap(({ url }) => url ?? []),
          surroundings.now(),
        );
      list.update(id, {
        generationSubmissionState: 'unknown',
        status: '提交中',
        message: texts?.sending ?? '正在提交原请求',
      });
      mayHaveLeft = true;
    };
    try {
      const reply = await withTimeout(
        paidCalls.vessa35.lostAfterMs,
        api.submitGenerationV2(body, beforeSend),
      );
      return applyTaskReceipt(context, id, reply);
    } catch (error) {
      return mayHaveLeft ? recordSubmitFailure(id, error) : noteUnsent(id, error);
    }
  }

  /** Shown once a lookup has confirmed that the service didn't accept the request. */
  function refusalOf(id: string, error: unknown): Record<string, string> | undefined {
    const status = apiErrorStatus(error) ?? 0;
    if (status < 400 || status >= 500) return undefined;
    const { text, reason = '' } = failureMessage(error);
    const isForGood = isFinalRefusal(error, id) && { [REFUSED_FOR_GOOD]: 'yes' };
    return { [REFUSAL]: text, [REFUSAL_REASON]: reason, ...isForGood };
  }

  /** The outcome is open, or the service refused the price. */
  function recordSubmitFailure(id: string, error: unknown): TaskLifecycleEvent {
    const message = submitFailureMessage(error, texts);
    const errorCode = generationV2ErrorCode(error);
    const refusal = errorCode === 'TASK_PROTOCOL_UNVERIFIED' ? undefined : refusalOf(id, error);
    // When a login ends, the service still answers what was on its way.
    if (refusal && !list.isCurrent) list.noteRefusal(id, refusal);
    if (errorCode === 'QUOTE_CHANGED') {
      const changes = { generationSubmissionState: 'quote_changed', status: '报价变化' } as const;
      return report('quote_changed', list.update(id, { ...changes, message, estimatedPoints: '' }), message);
    }
    if (wasNeverSent(error)) {
      const { text: message, reason } = failureMessage(error);
      const changes = { generationSubmissionState: 'quote_changed', status: '待确认报价' } as const;
      return report('awaiting_confirmation', list.update(id, { ...changes, message, reason }), message);
    }
    const stored = list.get(id);
    if (errorCode !== 'TASK_PROTOCOL_UNVERIFIED') {
      const details = { ...stored.details, ...refusal };
      return report('unknown', list.update(id, { status: '等待恢复', message, details }), message);
    }
    const details = { ...stored.details, generationProtocolError: errorCode };
    return report('query_paused', list.update(id, { status: '等待恢复', message, details }), message);
  }

  function noteUnsent(id: string, error: unknown): TaskLifecycleEvent {
    const message =
      error instanceof PoseGenerationImageExpiredError
        ? error.message
        : '本地准备未通过，本次未提交；请检查参数后重试';
    return report('awaiting_confirmation', list.update(id, { status: '准备失败', message }), message);
  }

  return { quote, confirm };
}

export type ImageRequestCoordinator = ReturnType<typeof createImageRequestCoordinator>;
