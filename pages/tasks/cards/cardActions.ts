import {
  isPoseSavedFileMissing,
  isPoseSavedWithoutPath,
  isPoseSaveUnconfirmed,
} from '../pose-receipts/poseTerminalReceipts';
import { type GenerationTask, isSplitSummary } from '../records/GenerationTask';
import { isAt } from '../records/requestStage';
import { SAVE_AGAIN_HINT } from '../saving/saveResults';
import type { CardState } from './cardState';

/** One thing to do with a task from its card. */
export interface CardAction {
  kind: 'open' | 'details' | 'save' | 'regenerate' | 'folder';
  label: string;
  /** The primary action: at most one, listed first. */
  isKey?: boolean;
  /** What its label doesn't say. */
  tooltip?: string;
  /** Why the action is disabled. */
  refusal?: string;
}

/** What the card needs to know about its page. */
export interface CardPlace {
  /** "workspace" makes finished cards terse; otherwise a card lists all its facts. */
  appearance?: 'workspace';
  images: readonly string[];
  canRegenerate: boolean;
  /** Whether the stored request can be made again; see `canReplayTask`. */
  isReplayable: boolean;
  /** It gave no picture, and another request has since. */
  isMadeAgain?: boolean;
}

const OPEN_SUBMISSIONS: readonly unknown[] = ['unknown', 'unconfirmed', 'support_required', 'quote_changed'];

/**
 * Regenerating costs points again, so it is offered only when the first request has certainly ended or delivered
 * its pictures. An open submission counts as ended when its stored result makes it replayable.
 */
function mayRegenerate(task: GenerationTask, { step }: CardState, place: CardPlace): boolean {
  if (place.isMadeAgain) return false;
  // A restart or a new price cancels the outfits that have not left, and their page can't continue them.
  const isGivenUp = step === 'cancelled' && task.page === 'outfit_batch';
  const hasEnded =
    step === 'done' || step === 'failed' || step === 'unsaved' || isGivenUp || isAt(task, 'missing');
  const isSettled = place.isReplayable || !OPEN_SUBMISSIONS.includes(task.generationSubmissionState);
  const isPossible = place.isReplayable || !hasFailedUnprepared(task);
  return place.canRegenerate && hasEnded && isSettled && isPossible && !isSplitSummary(task);
}

/** Failed while its references were uploaded, so there is no request to repeat. The form still holds the input. */
const hasFailedUnprepared = ({ regenerateRequest, taskId, chargedPoints }: GenerationTask): boolean =>
  !regenerateRequest && !taskId && chargedPoints === '0';

/** Pages that show many products at once: their cards lead with the product's name, and save room elsewhere. */
export const isCompact = ({ page }: GenerationTask, { appearance }: CardPlace): boolean =>
  appearance === 'workspace' && (page === 'white' || page === 'sku_image' || page === 'pose_generation');

export const isTerse = (task: GenerationTask, place: CardPlace): boolean =>
  isCompact(task, place) && place.images.length === 0;

export function cardActions(task: GenerationTask, state: CardState, place: CardPlace): CardAction[] {
  const { appearance, images } = place;
  const hasImages = images.length > 0;
  const actions: CardAction[] = [];
  if (!hasImages) actions.push({ kind: 'open', label: '查看详情' });
  else {
    if (!isPoseSavedFileMissing(task)) actions.push({ kind: 'open', label: '查看' });
    if (appearance) actions.push({ kind: 'details', label: '详情' });
  }
  if (hasImages && !isPoseSavedWithoutPath(task))
    actions.push({
      kind: 'save',
      label: isPoseSavedFileMissing(task) ? '重新下载' : saveLabel(saveTarget(task, state, place), place),
      tooltip: state.step === 'done' ? SAVE_AGAIN_HINT : undefined,
    });
  if (mayRegenerate(task, state, place)) {
    actions.push({
      kind: 'regenerate',
      label: '重新生成',
      tooltip:
        state.step === 'failed' || state.step === 'cancelled'
          ? '重新提交 1 张，按当前价格扣点'
          : '再生成 1 张，会再次扣点',
      refusal: place.isReplayable ? undefined : replayRefusal(task),
    });
  }
  if (!appearance && task.outputDir) actions.push({ kind: 'folder', label: '打开目录' });
  return keyFirst(actions, usefulKinds(state));
}

const replayRefusal = ({ regenerateRequest }: GenerationTask): string =>
  regenerateRequest
    ? '原任务没有可独立重做的单张请求，或新任务正在处理'
    : '旧任务缺少原请求快照，无法一键重做';

/** How its pictures are saved when the user asks: into the task's folder, elsewhere, or wherever it works now. */
export type SaveTarget = 'own folder' | 'other folder' | 'any folder';

export function saveTarget(task: GenerationTask, { step }: CardState, place: CardPlace): SaveTarget {
  const { page, details } = task;
  if (isPoseSaveUnconfirmed(task)) return 'other folder';
  if (step === 'unsaved') return 'any folder';
  const isPoseCard = place.appearance && page === 'pose_generation';
  const isSaved = isPoseCard && step === 'done' && details?.已保存路径?.trim();
  return isSaved ? 'other folder' : 'own folder';
}

function saveLabel(target: SaveTarget, { appearance }: CardPlace): string {
  if (target === 'other folder') return '另存为';
  return target === 'any folder' || !appearance ? '重新保存' : '保存';
}

/** The useful actions, best first. None while the outcome is still being checked. */
function usefulKinds({ step }: CardState): readonly CardAction['kind'][] {
  if (step === 'unsaved') return ['save'];
  if (step === 'failed') return ['regenerate', 'open'];
  // Support asks for the number shown in the details.
  if (step === 'stopped') return ['details', 'open'];
  return step === 'waiting' ? ['open'] : [];
}

function keyFirst(actions: readonly CardAction[], useful: readonly CardAction['kind'][]): CardAction[] {
  const key = useful
    .map((kind) => actions.find((action) => action.kind === kind && !action.refusal))
    .find(Boolean);
  return key ? [{ ...key, isKey: true }, ...actions.filter((action) => action !== key)] : [...actions];
}
