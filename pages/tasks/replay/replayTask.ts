import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { assertReferenceUrlsFresh } from '../../../contracts/pose/poseReferences';
import { httpUrlList } from '../../../contracts/values/addresses';
import type { PlainRecord } from '../../../contracts/values/records';
import { isSameJson } from '../../../contracts/values/records';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { accountScopeOf, taskAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId } from '../../base/requestIds';
import { surroundings } from '../../base/surroundings';
import { isJustMade } from '../generation-v2/planOrder';
import { requestQuote } from '../generation-v2/requestQuote';
import { submitLegacyPageRequest } from '../legacy/legacyPageRequest';
import { findPoseTerminalReceipt } from '../pose-receipts/poseTerminalReceipts';
import type { GenerationTask, RegenerateRequest } from '../records/GenerationTask';
import { loadGenerationTasks, storedTask } from '../records/generationTaskStore';
import { asRecorded } from '../records/recordMessage';
import { REPEATING, stageOf } from '../records/requestStage';
import { onceForSource, replayRefusal } from './canReplayTask';
import { replayFileNames } from './replayFileNames';
import { replayRoute } from './replayRoute';

/** Details of the original's charge, files and form, which don't apply to the new request. */
const OWN_FACTS = /保存|扣点|费用|回执|receipt|terminal|status|lookup|protocol|cached/i;
const OWN_MARKS =
  /^(?:legacy\w+|agentRunId|generationDraftKey|ecommerceRegenerationKey|packageTaskIds|outfitPairId|outfitOriginalCreatedAt|poseGenerationJobId|resultLost|refusedForGood)$/i;

const replayDetails = (source: GenerationTask): Record<string, string> => ({
  ...Object.fromEntries(
    Object.entries(source.details ?? {}).filter(([name]) => !OWN_FACTS.test(name) && !OWN_MARKS.test(name)),
  ),
  replaySourceTaskId: source.id,
});

/** A new record with the original's page, model and folder. */
function replayRecord(source: GenerationTask, id: string): GenerationTask {
  const now = isoNow();
  return {
    ...source,
    id,
    taskId: undefined,
    generationBatchId: undefined,
    generationQueryPath: undefined,
    generationTerminalReceipt: undefined,
    generationOutputs: undefined,
    generationOriginalResultImages: undefined,
    generationPreparedResultImages: undefined,
    generationResultIndexes: undefined,
    estimatedPoints: undefined,
    chargedPoints: undefined,
    resultIndex: 0,
    resultImages: [],
    outputCount: '1',
    status: '提交中',
    progress: 20,
    ...asRecorded({ text: '正在提交重新生成任务' }),
    runtimeLogs: [],
    details: replayDetails(source),
    createdAt: now,
    updatedAt: now,
  };
}

const isMissing = (task: GenerationTask): boolean => REPEATING[stageOf(task)] === 'anew';

function replayBody({ submitMethod, payload }: RegenerateRequest, id: string): PlainRecord {
  const body = { ...payload, client_request_id: id, output_count: 1 };
  return submitMethod === 'generation-v2' ? { ...buildGenerationV2Body(body) } : body;
}

/**
 * Regenerates one picture from a finished task's request, leaving that task unchanged. Resolves when the picture
 * is saved, has failed or needs review; throws a user-facing error when nothing was sent or the outcome is open.
 */
export async function replayTask(
  task: GenerationTask,
  api: ApiClient,
  session: AccountSession,
  /** Lets the page change the request first, as pose generation does with a new pose. */
  vary?: (source: GenerationTask) => Promise<GenerationTask>,
): Promise<void> {
  const isCurrent = makeScopeGuard(accountScopeOf(session));
  const isOwn = isCurrent() && taskAccountScope(task) === accountScopeOf(session);
  const refusal = replayRefusal(task);
  // With this reason, the message ends when the other request does.
  if (refusal === 'being made')
    throw new UserRefusal('这张图片正在重新生成，结果会自动更新', { reason: 'unconfirmed' });
  if (refusal === 'made')
    throw new UserRefusal('这张图片已重新生成；要再生成一张，请在新图片的卡片中操作', { reason: 'repeated' });
  const isCopy = ({ details }: GenerationTask) => details?.replaySourceTaskId === task.id;
  if (loadGenerationTasks().some((other) => isCopy(other) && isJustMade(other)))
    throw new UserRefusal('这张图片刚刚重新生成过；要再生成一张，请停 3 秒再点', { reason: 'repeated' });
  if (!session.access_token || !isOwn || refusal) {
    throw new UserRefusal('原任务缺少完整生成参数，无法一键重新生成');
  }
  const receipt = findPoseTerminalReceipt(task);
  const source = storedTask(task.id) ?? (receipt && task);
  const request = source?.regenerateRequest;
  // The card can still show a picture as missing that has been found. A pose's receipt knows more than its record.
  const isFound = source && !receipt && isMissing(task) && !isMissing(source);
  if (!request || isFound || !isSameJson(request, task.regenerateRequest)) {
    throw new UserRefusal('原任务记录已变化，请刷新结果后再试');
  }
  await onceForSource(source, async () => {
    const id = makeClientRequestId(`${source.page}-replay`, session);
    const varied = vary ? await vary(source) : source;
    if (!isCurrent()) throw new UserRefusal('账号已切换');
    const payload = replayBody(varied.regenerateRequest ?? request, id);
    if (source.page === 'pose_generation')
      assertReferenceUrlsFresh(httpUrlList(payload.urls), surroundings.now());
    const isV2 = request.submitMethod === 'generation-v2';
    const record = replayRecord(varied, id);
    const { answered, ended } = submitLegacyPageRequest({
      ...replayRoute(api),
      task: record,
      submitMethod: request.submitMethod,
      files: replayFileNames(record, source),
      async prepare(say) {
        // After a change of price, the service would refuse it every time.
        if (isV2) say({ estimatedPoints: await requestQuote(api, payload) });
        return payload;
      },
    });
    const answer = await answered;
    const end = await ended;
    const { message, reason } = end;
    if (end.step === 'waiting') throw new UserRefusal(message, { reason: 'unconfirmed' });
    if (answer.step === 'failed') throw new UserRefusal(message, { reason });
  });
}
