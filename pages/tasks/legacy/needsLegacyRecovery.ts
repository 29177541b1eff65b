import type { PageKey } from '../../../contracts/values/pages';
import { workPage } from '../../../contracts/values/workNames';
import { surroundings } from '../../base/surroundings';
import { type GenerationTask, isLegacyMultiImageTask, isUnsettled } from '../records/GenerationTask';
import { isAt } from '../records/requestStage';
import type { TaskTexts } from '../records/TaskUnderway';

/** Pages whose requests have a recovery of their own, or none. All others, also new ones, leave theirs to this one. */
const OWN_RECOVERY: readonly PageKey[] = [
  ...(['canvas', 'outfit_batch', 'pose_generation', 'pose_studio'] as const),
  ...(['ai_agent_workflow', 'ai_director', 'agent_access'] as const),
  ...(['xiaohongshu_note', 'douyin_post', 'content_agent'] as const),
  ...(['digital_human', 'motion_transfer', 'watermark_remove', 'hidden_watermark_remove'] as const),
  ...(['video', 'videoBatch', 'video_tools', 'video_upscale', 'video_subtitle_erase'] as const),
  ...(['video_replace', 'video_replace_person', 'video_replace_face', 'video_replace_product'] as const),
];

const QUIET_MS = 45_000;

function isImageRequest({ page, workspace, regenerateRequest }: GenerationTask): boolean {
  if (!page) return true;
  // A batch's video lines differ from its image lines only by their label.
  if (page === 'batch') return workPage([workspace]) !== 'video';
  // A set's parent and its analysis have no request body.
  if (page === 'ecommerce_set_designer') return regenerateRequest !== undefined;
  return !OWN_RECOVERY.includes(page);
}

/** One request on the legacy image routes, with a record of its own. */
function isLegacyImageTask(task: GenerationTask): boolean {
  const { details, generationRoute, regenerateRequest } = task;
  return (
    isImageRequest(task) &&
    !details?.replaySourceTaskId &&
    !details?.agentRunId &&
    details?.taskRole !== 'split_summary' &&
    generationRoute !== 'v2' &&
    regenerateRequest?.submitMethod !== 'generation-v2'
  );
}

/** A writer that holds no claim has had time to update the record. */
export const isQuiet = ({ updatedAt }: GenerationTask, now = surroundings.now()): boolean =>
  !(now - Date.parse(updatedAt ?? '') < QUIET_MS);

/** A queued request whose outcome the service could not determine yet. */
export const isUnderReview = ({ page, taskId, generationSubmissionState: state }: GenerationTask): boolean =>
  page === 'multi_image' && state === 'support_required' && Boolean(taskId);

/** The pictures are there before the service has settled their price. */
export function awaitsSettlement(task: GenerationTask): boolean {
  const settlement = task.details?.legacyImageSettlement;
  const isOpen = settlement === 'pending' || (settlement !== 'confirmed' && isAt(task, 'saving'));
  return isOpen && isLegacyMultiImageTask(task);
}

/** Whether a possibly sent request is open and appears to be unattended. */
export function needsLegacyRecovery(task: GenerationTask, now = surroundings.now()): boolean {
  if (!isLegacyImageTask(task)) return false;
  if (task.generationSubmissionState === 'support_required' && !isUnderReview(task)) return false;
  if (awaitsSettlement(task) || (isLegacyMultiImageTask(task) && isAt(task, 'saving'))) return true;
  return isUnsettled(task) && isQuiet(task, now);
}

export const neverSentTexts: TaskTexts = {
  status: '提交失败',
  message: '上次操作中断，没有提交，未扣点。可以重新提交。',
};

/** Whether a request was abandoned before it was sent, so nothing was charged. */
export function isLeftUnsent(task: GenerationTask, isLeftBehind: boolean): boolean {
  if (!isAt(task, 'preparing') || !isLegacyImageTask(task)) return false;
  return isLeftBehind || (task.generationSubmissionState === 'unconfirmed' && isQuiet(task));
}
