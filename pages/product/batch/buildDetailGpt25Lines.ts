import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import { makeClientRequestId } from '../../base/requestIds';
import { newImageRequest, prepareEach } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import type { PrepareResult } from '../../tasks/generation-v2/settleImageRequest';
import { sliceMotherImage } from '../../tasks/saving/sliceResults';
import type { BatchForm } from './BatchForm';
import type { BatchDraft } from './batchDraft';
import { batchLineRequest, type KeyedLine } from './batchLineRequest';
import { batchLineTask } from './batchLineTask';
import { createLineUploads } from './createLineUploads';

/** The pixel size of the chosen collage, or why Vessa 3.5 can't make it. */
export function motherImageChoice(capability: RunnerCapability, { imageRatio, imageResolution }: BatchDraft) {
  const tier = capability.resolutionOptions.find(({ value }) => value === imageResolution);
  if (!tier || tier.disabled) return { size: '', blockMessage: tier?.disabledReason || capability.message };
  const size = tier.aspectRatioSizes[imageRatio] ?? '';
  return { size, blockMessage: size ? '' : '当前母图清晰度不支持此比例，请重新选择比例。' };
}

/** How many lines upload their photos at a time. */
const LINES_AT_ONCE = 4;

/** Uploads the materials, and makes one unsent request for each line. */
export function buildDetailGpt25Lines(
  api: ApiClient,
  session: AccountSession,
  form: BatchForm,
  asked: readonly KeyedLine[],
): Promise<PendingImageRequest[]> {
  const groupId = makeClientRequestId('batch-detail-gpt25', session);
  const upload = createLineUploads(api, { main: 'product', model: 'reference', scene: 'reference' });
  const { imageRatio, imageResolution } = form.draft;
  const newTask = (line: KeyedLine) => {
    const task = batchLineTask(form, line, groupId, session.actor_user_name || '当前用户');
    const details = { 模型: 'Vessa3.5', 输出比例: imageRatio, 分辨率: imageResolution, ...task.details };
    return { ...task, clientResultFlow: 'collage_then_client_slice', details } as const;
  };
  return prepareEach(asked, LINES_AT_ONCE, newTask, async (task, { line }) => {
    const request = batchLineRequest(form, [], line, task.id, await upload(line));
    const size = String(request.payload.aspectRatio);
    const details = { ...task.details, 母图尺寸: size };
    return newImageRequest({ ...task, targetOutputSize: size, details }, request, groupId);
  });
}

export const prepareDetailCollage: PrepareResult = async (task, receipt) => {
  if (task.regenerateRequest.submitMethod !== 'generation-v2') {
    throw new UserRefusal('详情页任务参数不完整，请联系支持');
  }
  return sliceMotherImage(task, receipt, {
    grids: [{ rows: 3, cols: 3 }],
    otherGrid: '详情页切片参数不完整，请联系支持',
    missingTiles: '详情页母图尚未切成 9 张，请重试保存原结果，无需重新生成',
  });
};
