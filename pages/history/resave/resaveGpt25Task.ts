import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import {
  assertGenerationV2Task,
  buildGenerationV2TerminalReceipt,
  generationV2QueryPath,
} from '../../../contracts/generation-v2/taskReceipts';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { currentAccountScope } from '../../base/accountScope';
import { advanceImageRequest } from '../../tasks/generation-v2/advanceImageRequest';
import type { ImageRequestContext } from '../../tasks/generation-v2/ImageRequestContext';
import { ImageRequestList } from '../../tasks/generation-v2/ImageRequestList';
import { pendingWorkflowForTask } from '../../tasks/generation-v2/imageWorkflows';
import { displayCount } from '../../tasks/generation-v2/settleImageRequest';
import { resolveTaskQueryRoute } from '../../tasks/legacy/pollTaskStatus';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { mirrorPendingRecord, storedTask } from '../../tasks/records/generationTaskStore';
import { stageOf } from '../../tasks/records/requestStage';
import { needsOtherFolder } from '../../tasks/saving/saveResults';
import { storedTaskImages } from '../../tasks/saving/sliceResults';
import { picturesOf } from '../../tasks/saving/taskPictures';
import type { Message } from '../../ui/Tone';
import {
  assertCurrent,
  type ResaveContext,
  STILL_RUNNING,
  saveHistoryImages,
  saveNotice,
  withSaveClaim,
} from './ResaveContext';
import { saveTerminalReceipt } from './saveTerminalReceipt';

const MODEL = 'image_gpt_2_5';

export const isGpt25Task = ({ regenerateRequest: request }: GenerationTask): boolean =>
  request?.submitMethod === 'generation-v2' && request.payload.model === MODEL;

/** Saves a Vessa 3.5 task again: as its page does while the request is open there, else from its record. */
export async function resaveGpt25Task(context: ResaveContext, task: GenerationTask): Promise<Message> {
  assertCurrent(context);
  const { id, taskId, businessMode, regenerateRequest: request } = task;
  if (!taskId || !request || resolveTaskQueryRoute(taskId, task) !== 'v2') {
    throw new UserRefusal('原图片任务缺少受理身份或规范请求，请从原工作流恢复');
  }
  const body = buildGenerationV2Body(request.payload, 'quote');
  if (body.client_request_id !== id || body.business_mode !== wireBusinessMode(businessMode)) {
    throw new UserRefusal('历史图片原请求身份不一致');
  }
  const notice = await settleInJournal(context, { ...task, taskId });
  if (notice) return notice;
  return withSaveClaim(task, async () => {
    if (stageOf(task) === 'saved') {
      const outcome = await saveHistoryImages(context, task, picturesOf(task));
      const notice = saveNotice(outcome);
      if (outcome.complete || needsOtherFolder(notice)) return notice;
    }
    // The service's addresses may have expired, and it has new ones.
    const reply = await context.api.queryTask(taskId, 'v2', MODEL);
    if (!assertGenerationV2Task(reply, taskId, MODEL, id).terminal) throw new UserRefusal(STILL_RUNNING);
    const receipt = buildGenerationV2TerminalReceipt(reply, body, taskId);
    return saveTerminalReceipt(context, task, receipt, async () => {
      const images = await storedTaskImages(task, receipt);
      const count = displayCount(task) || images.length;
      if (images.length === count) return images;
      throw new UserRefusal(`原母图应保存 ${count} 张，当前切片不完整；不会标记全部完成`);
    });
  });
}

/** Nothing when the request has left its page's journal. */
async function settleInJournal(
  { api, businessMode, byUser, isCurrent, outputDir }: ResaveContext,
  task: GenerationTask & { taskId: string },
): Promise<Message | undefined> {
  const { id, taskId } = task;
  const workflow = pendingWorkflowForTask(task);
  const scope = currentAccountScope();
  const list = workflow && new ImageRequestList({ businessMode, workflow, scope, isOpen: isCurrent });
  const entry = list?.find(id);
  if (!list || !entry) return undefined;
  // The service's history names the task of a request whose reply was lost.
  if (!entry.taskId) list.update(id, { taskId, generationQueryPath: generationV2QueryPath(taskId) });
  if (outputDir) list.update(id, { outputDir });
  const report: ImageRequestContext['report'] = (state, told, message) => {
    if (message) mirrorPendingRecord({ ...told, message });
    return { state, task: told, message };
  };
  const outcome = await advanceImageRequest({ api, list, report }, id, {
    claim: () => true,
    prepareResult: storedTaskImages,
    show() {},
    byUser,
  });
  if (outcome === 'running') throw new UserRefusal(STILL_RUNNING);
  const told = storedTask(id) ?? task;
  return { text: told.message ?? '', tone: stageOf(told) === 'saved' ? 'success' : 'error' };
}
