import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { uploadFiles } from '../../api/uploads/uploads';
import { currentAccountScope } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { makeClientRequestId } from '../../base/requestIds';
import type { PendingImageRequest } from '../../tasks/generation-v2/PendingImageRequest';
import { refreshSplitTasks } from '../../tasks/legacy/refreshSplitTasks';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { pageTasks, storedTask, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { publicTaskCode } from '../../tasks/records/taskDisplay';
import { repeatsUnanswered } from '../../tasks/records/unansweredRequests';
import type { Message } from '../../ui/Tone';
import { createSharedUploads } from '../createSharedUploads';
import {
  SKU_UNDER_WAY,
  type SkuForm,
  skuDraftKey,
  skuPictureKey,
  skuPictureKeys,
  skuQuantities,
} from './SkuForm';
import { buildSkuImageRequest, runSkuImageTask, type SkuImageApi } from './skuImageRequest';
import { skuPackLabel, skuReferenceModeName, skuTemplateName } from './skuPresets';

/** One press of the button. */
export interface SkuOrder extends SkuForm {
  readonly productFile: File;
  readonly businessMode: BusinessMode;
  readonly operator: string;
}

/** The record of one quantity, or without one that of the whole run. */
function skuTask(order: SkuOrder, id: string, quantity?: number): GenerationTask {
  const { model, resolution, referenceFiles } = order;
  const quantities = quantity ? [quantity] : skuQuantities(order);
  const now = isoNow();
  return {
    id,
    businessMode: order.businessMode,
    page: 'sku_image',
    workspace: 'SKU 图片生成',
    title: quantity ? `SKU ${skuPackLabel(quantity)}` : 'SKU 图片生成',
    outputCount: String(quantities.length),
    status: '上传素材',
    progress: 20,
    message: '正在上传素材',
    operator: order.operator,
    outputDir: order.outputDir.trim(),
    selectedClientModel: model,
    targetOutputSize: resolution,
    details: {
      模型: model === 'image_gpt_2_5' ? 'Vessa3.5' : imageModelDisplayName(model),
      'SKU 数量': quantities.join('、'),
      风格模板: skuTemplateName(order.templateId),
      参考方式: referenceFiles.length > 0 ? skuReferenceModeName(order.referenceMode) : '未使用参考图',
      参考图数量: String(referenceFiles.length),
      比例: order.aspectRatio,
      分辨率: resolution,
    },
    createdAt: now,
    updatedAt: now,
  };
}

const skuFileName = ({ businessMode }: SkuOrder, quantity: number): string =>
  `${businessMode}_sku_image_${quantity}件`;

export interface SkuRunReport {
  message: Message;
  /** Of the first quantity that the service accepted. */
  taskId: string;
}

/** What the page says of a run: the first thing that went wrong, else how far all quantities have come. */
function runReport(ids: readonly string[], outcomes: readonly LegacyPageOutcome[]): SkuRunReport {
  const taskId = ids.map((id) => storedTask(id)?.taskId).find(Boolean) ?? '';
  const report = (text: string, tone: Message['tone'], reason?: Message['reason']) => ({
    taskId,
    message: { text, tone, reason },
  });
  const failed = outcomes.find(({ step }) => step === 'failed' || step === 'unsaved');
  if (failed) return report(failed.message, 'error', failed.reason);
  const open = outcomes.find(({ step }) => step !== 'accepted' && step !== 'saved');
  if (open) return report(open.message, 'warning');
  if (outcomes.some(({ step }) => step === 'accepted')) {
    return report('任务已提交，可继续创建下一组 SKU 图片', 'success');
  }
  return report(taskId ? `已完成，${publicTaskCode(taskId)}` : '已完成 SKU 图片生成', 'success');
}

/** Sends one legacy request a quantity. Each has its own record, so a failure or a restart loses no other. */
export function sendSkuImages(apiClient: SkuImageApi, order: SkuOrder, onStage?: (text: string) => void) {
  const { businessMode } = order;
  const quantities = skuQuantities(order);
  if (repeatsUnanswered(skuPictureKeys(order, businessMode), pageTasks('sku_image', businessMode))) {
    const report: SkuRunReport = { taskId: '', message: { text: SKU_UNDER_WAY, tone: 'warning' } };
    return { answered: Promise.resolve(report), ended: Promise.resolve(report) };
  }
  const runId = makeClientRequestId(`${businessMode}-sku-image`);
  const run = skuTask(order, runId);
  const isSplit = quantities.length > 1;
  if (isSplit) {
    const details = { ...run.details, taskRole: 'split_summary', 计费展示: '见独立子任务' };
    upsertGenerationTask({ ...run, details });
  }
  const upload = createSharedUploads(apiClient);
  const requests = quantities.map((skuQuantity, index) => {
    const task = skuTask(order, `${runId}-${twoDigits(index + 1)}`, skuQuantity);
    const pictureKey = skuPictureKey(order, businessMode, skuQuantity);
    const split = isSplit && { parentRequestId: runId, sourceIndex: String(index), taskRole: 'split_child' };
    const submission = runSkuImageTask({
      ...order,
      apiClient,
      upload,
      task: { ...task, createdAt: run.createdAt, details: { ...task.details, pictureKey, ...split } },
      skuQuantity,
      baseName: skuFileName(order, skuQuantity),
      onStage,
    });
    for (const step of [submission.answered, submission.ended]) void step.then(() => refreshSplitTasks());
    return { id: task.id, ...submission };
  });
  const ids = requests.map(({ id }) => id);
  const reportAt = async (step: 'answered' | 'ended') =>
    runReport(ids, await Promise.all(requests.map((request) => request[step])));
  return { answered: reportAt('answered'), ended: reportAt('ended') };
}

/** Uploads the photos for Vessa 3.5, and makes one request a quantity. */
export async function prepareSkuImages(api: SkuImageApi, order: SkuOrder): Promise<PendingImageRequest[]> {
  const { businessMode, referenceFiles } = order;
  const isCurrent = makeScopeGuard();
  const upload = async (files: readonly File[], kind: string) => {
    const urls = await uploadFiles(api, files, kind);
    if (!isCurrent()) throw new UserRefusal('账号已切换，原操作已停止');
    if (urls.filter(Boolean).length < files.length) throw new UserRefusal('素材上传不完整，尚未提交生成');
    return urls;
  };
  const [productImageUrl = ''] = await upload([order.productFile], 'product');
  const referenceImageUrls = await upload(referenceFiles, 'reference');

  const generationBatchId = makeClientRequestId(`${businessMode}-sku-gpt25-batch`);
  return skuQuantities(order).map((skuQuantity) => {
    const clientRequestId = makeClientRequestId(`${businessMode}-sku-gpt25-${skuQuantity}`);
    const task = skuTask(order, clientRequestId, skuQuantity);
    const input = { ...order, clientRequestId, skuQuantity, productImageUrl, referenceImageUrls };
    return {
      ...task,
      storageAccountScope: currentAccountScope().accountScope,
      status: '准备生成',
      progress: 0,
      message: undefined,
      outputDir: order.outputDir.trim(),
      resultIndex: 0,
      generationRoute: 'v2',
      generationBatchId,
      generationSubmissionState: 'unconfirmed',
      regenerateRequest: { submitMethod: 'generation-v2', payload: buildSkuImageRequest(input) },
      details: {
        ...task.details,
        generationDraftKey: skuDraftKey(order, businessMode),
        pictureKey: skuPictureKey(order, businessMode, skuQuantity),
      },
    };
  });
}
