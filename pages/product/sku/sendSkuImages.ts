import type { BusinessMode } from '../../../contracts/values/businessMode';
import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { isoNow } from '../../base/isoNow';
import { makeClientRequestId } from '../../base/requestIds';
import type { BatchRoutes, Say } from '../../forms/batch/PictureBatch';
import { newImageRequest } from '../../tasks/generation-v2/newImageRequest';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { refreshSplitTasks } from '../../tasks/legacy/refreshSplitTasks';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import { type GenerationTask, isUnsaved } from '../../tasks/records/GenerationTask';
import { pageTasks, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import type { TaskStatus } from '../../tasks/records/requestStage';
import type { Message } from '../../ui/Tone';
import { createSharedUploads } from '../createSharedUploads';
import { isOpenRequest } from '../layout/isOpenRequest';
import type { SkuForm } from './SkuForm';
import { type SkuImageApi, type SkuPicture, skuFiles, skuRequest } from './skuImageRequest';
import { skuPackLabel, skuReferenceModeName, skuTemplateName } from './skuPresets';

/** One press of the button. */
export interface SkuOrder extends SkuForm {
  readonly productFile: File;
  readonly businessMode: BusinessMode;
  readonly operator: string;
}

/** The record of one picture, or that of a run with several. */
function skuTask(order: SkuOrder, id: string, pictures: readonly SkuPicture[]): GenerationTask {
  const { model, resolution, referenceFiles } = order;
  const [only] = pictures.length === 1 ? pictures : [];
  const now = isoNow();
  return {
    id,
    businessMode: order.businessMode,
    page: 'sku_image',
    workspace: workspaceLabel('SKU 图片生成'),
    title: only ? `SKU ${skuPackLabel(only.quantity)}` : 'SKU 图片生成',
    outputCount: String(pictures.length),
    status: '上传素材',
    progress: 20,
    message: '正在上传素材',
    operator: order.operator,
    outputDir: order.outputDir.trim(),
    selectedClientModel: model,
    targetOutputSize: resolution,
    ...(only && { resultFiles: { baseName: `${order.businessMode}_sku_image_${only.quantity}件` } }),
    details: {
      模型: model === 'image_gpt_2_5' ? 'Vessa3.5' : imageModelDisplayName(model),
      'SKU 数量': pictures.map(({ quantity }) => quantity).join('、'),
      风格模板: skuTemplateName(order.templateId),
      参考方式: referenceFiles.length > 0 ? skuReferenceModeName(order.referenceMode) : '未使用参考图',
      参考图数量: String(referenceFiles.length),
      比例: order.aspectRatio,
      分辨率: resolution,
      ...(only && { pictureKey: only.key }),
    },
    createdAt: now,
    updatedAt: now,
  };
}

interface RunReport {
  message: Message;
  /** The message is over once no request of the page is like this. */
  about?: (task: GenerationTask) => boolean;
}

/** What the page says of a run: the first thing that went wrong, else how far all quantities have come. */
function runReport(outcomes: readonly LegacyPageOutcome[]): RunReport {
  const failed = outcomes.find(({ step }) => step === 'failed' || step === 'unsaved');
  const messageOf = (text: string, tone: Message['tone'], reason?: Message['reason']): Message => ({
    text,
    tone,
    reason,
    isAnnounced: true,
  });
  if (failed) {
    const message = messageOf(failed.message, 'error', failed.reason);
    return failed.step === 'unsaved' ? { message, about: isUnsaved } : { message };
  }
  const open = outcomes.find(({ step }) => step !== 'accepted' && step !== 'saved');
  if (open) return { message: messageOf(open.message, 'warning'), about: isOpenRequest };
  const isAccepted = outcomes.some(({ step }) => step === 'accepted');
  const text = isAccepted ? '任务已提交，可继续创建下一组 SKU 图片' : '已完成 SKU 图片生成';
  return { message: messageOf(text, 'success') };
}

/**
 * Sends one legacy request a picture. Each has its own record, so a failure or a restart loses no other. Resolves when
 * the service has answered all of them.
 */
function sendSkuImages(
  api: SkuImageApi,
  order: SkuOrder,
  pictures: readonly SkuPicture[],
  say: Say,
): Promise<LegacyPageOutcome[]> {
  const { businessMode, referenceFiles } = order;
  const runId = makeClientRequestId(`${businessMode}-sku-image`);
  const run = skuTask(order, runId, pictures);
  const isSplit = pictures.length > 1;
  if (isSplit) {
    const details = { ...run.details, taskRole: 'split_summary', 计费展示: '见独立子任务' };
    upsertGenerationTask({ ...run, details });
  }
  const upload = createSharedUploads(api);
  let isAnswered = false;
  const stage = (status: TaskStatus, progress: number, message: string) => {
    if (!isAnswered) say({ text: message, tone: 'working', isAnnounced: true });
    return { status, progress, message };
  };
  const requests = pictures.map((picture, index) => {
    const task = skuTask(order, `${runId}-${twoDigits(index + 1)}`, [picture]);
    const split = isSplit && { parentRequestId: runId, sourceIndex: String(index), taskRole: 'split_child' };
    const submission = submitLegacyPageRequest({
      api,
      task: { ...task, createdAt: run.createdAt, details: { ...task.details, ...split } },
      async prepare(note) {
        note(stage('上传素材', 20, '正在上传商品图'));
        const product = await upload(order.productFile, 'product');
        if (referenceFiles.length > 0) note(stage('上传素材', 25, '正在上传参考风格图'));
        const references = await Promise.all(referenceFiles.map((file) => upload(file, 'reference')));
        note(stage('提交中', 35, '正在提交 SKU 图片任务'));
        return skuRequest(order, picture.quantity, task.id, [product, ...references]).payload;
      },
      words: {
        accepted: () => stage('生成中', 55, '正在等待服务端生成'),
        saving: () => stage('保存中', 95, '正在保存 SKU 图片'),
        noResultYet: '服务端已完成，但未返回图片链接',
      },
    });
    for (const step of [submission.answered, submission.ended]) void step.then(() => refreshSplitTasks());
    return submission;
  });
  const all = async (step: 'answered' | 'ended') => {
    const outcomes = await Promise.all(requests.map((request) => request[step]));
    isAnswered = true;
    const { message, about } = runReport(outcomes);
    say(message, about && (() => pageTasks('sku_image', businessMode).some(about)));
    return outcomes;
  };
  void all('ended');
  return all('answered');
}

/** Uploads the photos for Vessa 3.5, and makes one request a picture. */
async function prepareSkuImages(
  api: SkuImageApi,
  order: SkuOrder,
  pictures: readonly SkuPicture[],
): Promise<PendingImageRequest[]> {
  const upload = createSharedUploads(api);
  const kindOf = (file: File) => (file === order.productFile ? 'product' : 'reference');
  const urls = await Promise.all(skuFiles(order).map((file) => upload(file, kindOf(file))));
  const batchId = makeClientRequestId(`${order.businessMode}-sku-gpt25-batch`);
  return pictures.map((picture) => {
    const id = makeClientRequestId(`${order.businessMode}-sku-gpt25-${picture.quantity}`);
    const request = skuRequest(order, picture.quantity, id, urls);
    return newImageRequest(skuTask(order, id, [picture]), request, batchId);
  });
}

/** `makeOrder` throws when the form can't be ordered. */
export const skuRoutes = (api: SkuImageApi, makeOrder: () => SkuOrder): BatchRoutes<SkuPicture> => ({
  async legacy(pictures, say) {
    const order = makeOrder();
    say({ text: '正在准备 SKU 图片任务', tone: 'working', isAnnounced: true });
    return sendSkuImages(api, order, pictures, say);
  },
  v2: async (pictures) => prepareSkuImages(api, makeOrder(), pictures),
});
