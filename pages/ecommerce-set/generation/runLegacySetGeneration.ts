import { imageSetModelLabel } from '../../../contracts/ecommerce-set/setModels';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { makeClientRequestId } from '../../base/requestIds';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { nothingAsked, notUnderWay } from '../../tasks/generation-v2/planOrder';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { LegacyPageTexts } from '../../tasks/legacy/legacyPageTexts';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  pageHistory,
  storedTask,
  writeGenerationTasks,
} from '../../tasks/records/generationTaskStore';
import { withRound } from '../../tasks/records/pictureState';
import { acquireBatchPollTask, releaseBatchPollTask } from '../../tasks/records/taskClaims';
import { showOrderedSet } from '../records/followSetRecords';
import { SET_NOT_STORED_MESSAGE, SET_PAGE, SET_SAVED_MESSAGE } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import { type SetOrderPlan, setImageKeys } from '../state/setDraft';
import { SET_RUNNING_MESSAGE } from '../state/setMessages';
import { buildSetRecords } from './buildSetRecords';
import { setImageRequest } from './setImageRequest';

type LegacyChild = GenerationTask & { regenerateRequest: RegenerateRequest };

export const legacyChildTexts: Partial<LegacyPageTexts> = {
  notStored: SET_NOT_STORED_MESSAGE,
  refused: (message) => ({ status: '生成失败', progress: 100, message }),
  unconfirmed: (error) => ({
    status: '等待恢复',
    progress: 50,
    message: error ? failureMessage(error).text : '服务端受理状态未确认；请保留原请求，不要重新生成',
  }),
  accepted: () => ({ status: '生成中', progress: 50, message: '已提交，正在等待结果' }),
  saving: () => ({ status: '保存中', progress: 95, message: '生成完成，正在自动保存' }),
  saved: ({ complete }) => (complete ? { message: SET_SAVED_MESSAGE } : {}),
};

/** One write for the whole set, read back: a set is sent completely or not at all. */
function storeSet(parent: GenerationTask, children: readonly LegacyChild[]): boolean {
  const isStored = ({ id, regenerateRequest }: LegacyChild) =>
    JSON.stringify(storedTask(id)?.regenerateRequest) === JSON.stringify(regenerateRequest);
  const others = loadGenerationTasks().filter(({ id }) => id !== parent.id);
  return writeGenerationTasks([parent, ...children, ...others]) && children.every(isStored);
}

/** Sends one request per missing image, four in flight at a time. `submitLegacyPageRequest` follows and saves each. */
export async function runLegacySetGeneration(
  designer: SetDesigner,
  items: readonly EcommerceSetItem[],
  plan: SetOrderPlan,
): Promise<void> {
  const { state, businessMode } = designer;
  const keys = setImageKeys(state);
  // Since the form was rendered, 重新生成 may have begun to make one of them.
  const requests = [state.poster.pending, pageHistory(SET_PAGE, businessMode)] as const;
  const asked = notUnderWay(plan.asked, ...requests);
  if (asked.length === 0) {
    const text = nothingAsked(plan.asked, ...requests, SET_RUNNING_MESSAGE);
    return designer.set({ quoteFailure: { text, tone: 'warning' } });
  }
  const batchId = makeClientRequestId('ecommerce-set-generate', designer.session);
  const { parent, childOf } = buildSetRecords(designer, plan, batchId, imageSetModelLabel(state.model));
  const submitting = { selectedClientModel: state.model, status: '提交中', progress: 20 } as const;
  const children = items.flatMap((item, place): LegacyChild[] => {
    const key = keys[place] ?? '';
    if (!asked.includes(key)) return [];
    const child = childOf(item, key);
    const regenerateRequest = setImageRequest(state, item, child.id);
    const request = { ...child, ...submitting, message: '正在提交单张图片任务', regenerateRequest };
    // Also those that a restart keeps from being sent are then known as missing.
    return [withRound(request, requests[1])];
  });
  if (!storeSet({ ...parent, ...submitting, message: '正在并行提交图片生成任务' }, children)) {
    return designer.say(SET_NOT_STORED_MESSAGE, 'generation_failed');
  }

  const isCurrent = designer.beginOperation();
  // Without the claim, the recovery would end a child that waits for its turn as never sent.
  for (const { id } of children) acquireBatchPollTask(id);
  designer.set({ submissionGuard: batchId });
  showOrderedSet(designer, parent.id);
  const sending = runWithConcurrency(children, async (child) => {
    releaseBatchPollTask(child.id);
    // The user may have deleted it from the history meanwhile.
    if (!isCurrent() || !storedTask(child.id)) return;
    await submitLegacyPageRequest({
      api: designer.api,
      task: child,
      files: { baseName: `ecommerce_set_${child.id}` },
      prepare: () => child.regenerateRequest.payload,
      words: legacyChildTexts,
    }).ended;
  });
  await withMinimumDuration(sending).finally(() => designer.releaseGuard(batchId));
}
