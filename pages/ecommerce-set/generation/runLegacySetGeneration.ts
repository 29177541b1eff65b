import { imageSetModelLabel } from '../../../contracts/ecommerce-set/setModels';
import { referencesByToken } from '../../../contracts/ecommerce-set/setReferences';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { buildMultiImageRequest } from '../../../contracts/legacy/imageRequests';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { makeClientRequestId } from '../../base/requestIds';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { withMinimumDuration } from '../../base/withMinimumDuration';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import type { LegacyPageTexts } from '../../tasks/legacy/legacyPageTexts';
import type { GenerationTask, RegenerateRequest } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  storedTask,
  writeGenerationTasks,
} from '../../tasks/records/generationTaskStore';
import { acquireBatchPollTask, releaseBatchPollTask } from '../../tasks/records/taskClaims';
import { showSet } from '../records/followSetRecords';
import { SET_NOT_STORED_MESSAGE, SET_SAVED_MESSAGE, SET_UNSAVED_MESSAGE } from '../records/setRecords';
import type { SetDesigner } from '../state/SetDesigner';
import { setImageKey } from '../state/setDraft';
import { buildSetRecords } from './buildSetRecords';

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
  saved: ({ complete }) => ({ message: complete ? SET_SAVED_MESSAGE : SET_UNSAVED_MESSAGE }),
};

function legacyBody(designer: SetDesigner, item: EcommerceSetItem, clientRequestId: string): PlainRecord {
  const { model, resolution, format } = designer.state;
  const references = referencesByToken(designer.state.references, item.references);
  const body = buildMultiImageRequest({
    businessMode: designer.businessMode,
    modelFamily: model === 'image_gpt' ? 'gpt' : 'nano',
    sizeTier: resolution,
    aspectRatio: item.ratio,
    outputCount: 1,
    userRequirements: item.prompt,
    urls: references.map(({ url }) => url),
    imageRefs: references.map(({ token, label, role, asset_id, url }) => ({
      placeholder: token,
      label,
      role,
      asset_id,
      url,
    })),
    outputFormat: format,
    clientRequestId,
  });
  // Vessa 2.1 and 2.5 take the body of Vessa 2.0 under their own id.
  const params = { ...asPlainObject(body.params), selected_model: model, selected_client_model: model };
  return { ...body, model, params };
}

/** One write for the whole set, read back: a set is sent completely or not at all. */
function storeSet(parent: GenerationTask, children: readonly LegacyChild[]): boolean {
  const isStored = ({ id, regenerateRequest }: LegacyChild) =>
    JSON.stringify(storedTask(id)?.regenerateRequest) === JSON.stringify(regenerateRequest);
  return writeGenerationTasks([parent, ...children, ...loadGenerationTasks()]) && children.every(isStored);
}

/** Sends one request per image, four in flight at a time. `submitLegacyPageRequest` follows and saves each. */
export async function runLegacySetGeneration(
  designer: SetDesigner,
  items: readonly EcommerceSetItem[],
): Promise<void> {
  const { model } = designer.state;
  const batchId = makeClientRequestId('ecommerce-set-generate', designer.session);
  const { parent, childOf } = buildSetRecords(designer, batchId, imageSetModelLabel(model));
  const submitting = { selectedClientModel: model, status: '提交中', progress: 20 } as const;
  const children = items.map((item): LegacyChild => {
    const child = childOf(item);
    const regenerateRequest = {
      submitMethod: 'generation',
      payload: legacyBody(designer, item, child.id),
    } as const;
    return {
      ...child,
      ...submitting,
      message: '正在提交单张图片任务',
      regenerateRequest,
      details: { ...child.details, pictureKey: setImageKey(designer.state, item) },
    };
  });
  if (!storeSet({ ...parent, ...submitting, message: '正在并行提交图片生成任务' }, children)) {
    return designer.say(SET_NOT_STORED_MESSAGE, 'generation_failed');
  }

  const isCurrent = designer.beginOperation();
  // Without the claim, the recovery would end a child that waits for its turn as never sent.
  for (const { id } of children) acquireBatchPollTask(id);
  designer.set({ submissionGuard: batchId });
  showSet(designer, batchId);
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
