import { patchGenerationTask, storedTask } from '../../tasks/records/generationTaskStore';
import { asRecorded } from '../../tasks/records/recordMessage';
import type { TaskTexts } from '../../tasks/records/TaskUnderway';
import { autoSaveSetRecord } from '../records/saveSetResults';
import { shownSetImages } from '../records/setRecordView';
import { mapSetItemResults } from '../replies/mapSetItemResults';
import { setFailureMessage } from '../replies/setFailureMessage';
import { isTerminalSetReply, setChargedPointsOf } from '../replies/setReplies';
import type { SetDesigner } from '../state/SetDesigner';
import { endPendingRequest, isForegroundRequest } from './currentRequest';
import type { EcommerceSetPendingRequest } from './EcommerceSetPendingRequest';

/** Replies of the retired route, on which one task made a whole set. */

function readReply(designer: SetDesigner, request: EcommerceSetPendingRequest, reply: unknown) {
  const items = request.items?.length ? request.items : designer.state.items;
  const results = mapSetItemResults(reply, items, request.taskId);
  const images = shownSetImages(results);
  return { results, images, count: items.length, isComplete: images.length === items.length };
}

/** Writes a final reply into the request's record, and saves its images. */
export async function applySetGenerationReply(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  reply: unknown,
): Promise<void> {
  const record = storedTask(request.localTaskId ?? '');
  if (!record) return;
  const { images, isComplete } = readReply(designer, request, reply);
  const urls = images.map(({ url }) => url);
  const partial: TaskTexts =
    urls.length > 0
      ? { status: '部分成功', message: '部分图片生成失败' }
      : { status: '失败', ...asRecorded(setFailureMessage(reply)) };
  const outcome: TaskTexts = isComplete ? { status: '已完成', message: '全部生成成功' } : partial;
  patchGenerationTask(record.id, {
    // A save that has begun owns the status and the shown images.
    ...(!record.details?.自动保存 && { ...outcome, resultImages: urls }),
    taskId: request.taskId ?? record.taskId,
    progress: 100,
    generationOriginalResultImages: urls,
    generationResultIndexes: images.map(({ number }) => number - 1),
    chargedPoints: setChargedPointsOf(reply) || record.chargedPoints,
    outputDir: request.outputDir || record.outputDir,
    details: { ...record.details, ...(outcome.status && { 生成状态: outcome.status }) },
  });
  await autoSaveSetRecord(designer, record.id, urls);
}

export function showSetGenerationReply(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  reply: unknown,
): void {
  const isFinal = isTerminalSetReply(reply);
  if (isFinal) {
    void applySetGenerationReply(designer, request, reply);
    endPendingRequest(designer, request);
  }
  if (!isForegroundRequest(designer.state, request)) return;
  const { results, images, count, isComplete } = readReply(designer, request, reply);
  const { resolution, mode, format } = request;
  designer.set({ results, spec: { resolution, count, mode, format } });
  if (!isFinal) designer.say(`生成中，已完成 ${images.length}/${count} 张`, 'generating');
  else if (isComplete) designer.say('全部生成成功', 'all_success');
  else if (images.length > 0) designer.say('部分图片生成失败，已成功的图片可正常保存', 'partial_success');
  else designer.say(setFailureMessage(reply), 'generation_failed');
}
