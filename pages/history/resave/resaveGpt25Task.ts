import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import {
  assertGenerationV2Task,
  assertGenerationV2TerminalReceipt,
  buildGenerationV2TerminalReceipt,
  type GenerationV2TerminalReceipt,
  generationV2TerminalReceiptHasResults,
} from '../../../contracts/generation-v2/taskReceipts';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { initialOutputDir } from '../../api/outputFolders';
import { displayCount } from '../../tasks/generation-v2/settleImageRequest';
import { resolveTaskQueryRoute } from '../../tasks/legacy/pollTaskStatus';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { isStoredImageList } from '../../tasks/records/isStoredImageList';
import { slicedImagesFromResult, sliceSpecForStoredTask } from '../../tasks/saving/sliceResults';
import type { Message } from '../../ui/Tone';
import { assertCurrent, type ResaveContext, STILL_RUNNING, withSaveClaim } from './ResaveContext';
import { saveTerminalReceipt } from './saveTerminalReceipt';

const MODEL = 'image_gpt_2_5';

const texts = {
  failed: '生成失败，请稍后重试',
  notWritten: '历史结果尚未完整写入，请保留原请求后重试保存',
  kept: '原任务已保留，请重试保存，不必重新生成',
};

export const isGpt25Task = ({ regenerateRequest: request }: GenerationTask): boolean =>
  request?.submitMethod === 'generation-v2' && request.payload.model === MODEL;

/** Saves a Vessa 3.5 task by its stored request: from its earlier files while they exist, else from the service. */
export async function resaveGpt25Task(context: ResaveContext, task: GenerationTask): Promise<Message> {
  assertCurrent(context);
  const { id, taskId, businessMode, regenerateRequest, generationTerminalReceipt } = task;
  if (!taskId || !regenerateRequest || resolveTaskQueryRoute(taskId, task) !== 'v2') {
    throw new UserRefusal('原图片任务缺少受理身份或规范请求，请从原工作流恢复');
  }
  const body = buildGenerationV2Body(regenerateRequest.payload, 'quote');
  if (body.client_request_id !== id || body.business_mode !== wireBusinessMode(businessMode)) {
    throw new UserRefusal('历史图片原请求身份不一致');
  }
  const isCollage = ['product_main', 'detail', 'buyer_show'].includes(body.workspace);
  const outputDir = task.outputDir?.trim() || initialOutputDir(task.page ?? '', businessMode);
  if (!outputDir || (isCollage && !(displayCount(task) > 0))) {
    throw new UserRefusal('结果或保存目录不完整，请选择目录后重试保存');
  }

  async function query(id: string): Promise<GenerationV2TerminalReceipt> {
    const reply = await context.api.queryTask(id, 'v2', MODEL);
    if (!assertGenerationV2Task(reply, id, MODEL, task.id).terminal) throw new UserRefusal(STILL_RUNNING);
    return buildGenerationV2TerminalReceipt(reply, body, id);
  }

  function save(receipt: GenerationV2TerminalReceipt, prepared?: string[]): Promise<Message> {
    const urls = receipt.data.result_urls;
    const count = isCollage ? displayCount(task) : urls.length;
    return saveTerminalReceipt(context, { ...(storedTask(id) ?? task), outputDir }, receipt, {
      texts,
      async images() {
        if (prepared?.length === count) return [...prepared];
        const images = isCollage ? await slicedImagesFromResult(receipt, sliceSpecForStoredTask(task)) : urls;
        if (images.length === count) return images;
        throw new UserRefusal(`原母图应保存 ${count} 张，当前切片不完整；不会标记全部完成`);
      },
    });
  }

  const stored =
    generationTerminalReceipt && assertGenerationV2TerminalReceipt(generationTerminalReceipt, body, taskId);
  const prepared = [task.generationPreparedResultImages].find(isStoredImageList);
  return withSaveClaim(task, async () => {
    if (stored && generationV2TerminalReceiptHasResults(stored)) {
      // The earlier files may be deleted, or the stored addresses expired; cutting an expired collage throws.
      const notice = await save(stored, prepared).catch(() => undefined);
      if (notice && (notice.tone === 'success' || stored.status === 'failed')) return notice;
      assertCurrent(context);
    }
    return save(await query(taskId));
  });
}
