import { recordText } from '../../contracts/values/fieldText';
import { imageModelDisplayName, imageModelResolutionOptions } from '../../contracts/values/imageModels';
import {
  type CardAction,
  type CardPlace,
  cardActions,
  isCompact,
  type SaveTarget,
  saveTarget,
} from './cardActions';
import {
  type CardState,
  type CardStep,
  cardState,
  isCancelledUnsent,
  isChargeBeingVerified,
  isRefundedImage,
} from './cardState';
import { type GenerationTask, isLegacyMultiImageTask } from './GenerationTask';
import { publicTaskCode, taskPointDisplay } from './taskDisplay';

export interface CardView extends CardState {
  title: string;
  /** Finished pictures speak for themselves, where the page is all about them. */
  isStateShown: boolean;
  /** Work that needs the user speaks: the reason and the buttons are always in sight. */
  needsUser: boolean;
  /** Under the title: what was made, or asked for, in a few words each. */
  lines: readonly string[];
  isCompact: boolean;
  /** Some of the pictures never came. */
  isPartial: boolean;
  model: string;
  /** Percent, while somebody knows. */
  progress?: number;
  actions: readonly CardAction[];
  saveTarget: SaveTarget;
  facts: readonly (readonly [label: string, value: string])[];
}

const NEEDS_USER: readonly CardStep[] = ['waiting', 'unsaved', 'stopped', 'failed'];

const joined = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(' · ');

/** All that a card says about its task, and what can be done with it there. */
export function cardView(task: GenerationTask, place: CardPlace): CardView {
  const { title, taskId, outputDir, details } = task;
  const { count, isPartial } = countOf(task, place.images);
  const state = cardState(task);
  if (isPartial && state.step === 'done') Object.assign(state, { word: '部分完成', tone: 'warning' });
  const points = pointsText(task);
  const message = withPointsNote(state, points);
  const model = imageModelDisplayName(task.selectedClientModel);
  const resolution = resolutionLabel(task);
  const code = publicTaskCode(taskId) || `任务 ${task.id.slice(-6)}`;

  const compact = isCompact(task, place);
  const made = joined(model || '生成图片', count);
  const asked = joined(model, details?.比例, resolution || details?.分辨率);
  let lines = [code, joined(count, model, resolution, points)];
  const isWorkspace = place.appearance === 'workspace';
  const isPictureShown = place.images.length > 0 && (state.step === 'saving' || state.tone === 'success');
  if (isWorkspace) lines = place.images.length > 0 ? [made] : compact ? [asked] : [];
  return {
    ...state,
    message,
    title: title || '生成任务',
    isStateShown: !isWorkspace || !isPictureShown,
    needsUser: NEEDS_USER.includes(state.step),
    lines,
    isCompact: compact,
    isPartial,
    model,
    progress: shownProgress(task, state),
    actions: cardActions(task, state, place),
    saveTarget: saveTarget(task, state, place),
    facts: [
      ['任务', code],
      // Without a task id, support finds the request only by this.
      ...(!taskId && isNumberAsked(state) ? [['请求编号', task.id] as const] : []),
      ['状态', state.word],
      ['费用', points],
      ['保存位置', outputDir || '未选择目录'],
    ],
  };
}

const isNumberAsked = ({ step, message }: CardState): boolean =>
  step === 'stopped' || step === 'checking' || message.includes('请求编号');

/** A seller's first question after a failure is whether it was charged. */
function withPointsNote({ step, message }: CardState, points: string): string {
  const isFree = step === 'failed' && points === '未扣点' && !/扣点|退款|返还/.test(message);
  return isFree ? `${message.replace(/。$/, '')}，未扣点` : message;
}

function pointsText(task: GenerationTask): string {
  if (isChargeBeingVerified(task)) return '正在核对实扣';
  if (isRefundedImage(task)) return '0 点';
  const { page, status = '', chargedPoints, estimatedPoints } = task;
  const isVideo = page === 'video';
  const estimate = isVideo ? estimatedPoints : '';
  const text = taskPointDisplay(status, chargedPoints, estimate, isVideo, isCancelledUnsent(task));
  return /^\d/.test(text) ? `${text} 点` : text;
}

function countOf(task: GenerationTask, images: readonly string[]): { count: string; isPartial: boolean } {
  const { outputCount, generationOriginalResultImages: originals, generationTerminalReceipt: end } = task;
  const canBePartial = end?.partial_success || task.status === '部分完成' || isLegacyMultiImageTask(task);
  const delivered = canBePartial ? originals?.length || images.length : 0;
  const isPartial = delivered > 0 && delivered < Number(outputCount);
  const count = isPartial ? `${delivered}/${outputCount}` : outputCount || images.length || 1;
  return { count: `${count} 张`, isPartial };
}

function resolutionLabel({ selectedClientModel, regenerateRequest, details }: GenerationTask): string {
  const payload = regenerateRequest?.payload;
  const options = imageModelResolutionOptions(selectedClientModel || recordText(payload, ['model']));
  const asked = recordText(payload, ['resolution', 'size'], details?.清晰度);
  return options.find(({ value }) => value === asked)?.label ?? '';
}

/** The percentage belongs to the service's own task, and counts only while its word is fresh. */
function shownProgress({ taskId, progress }: GenerationTask, { step }: CardState): number | undefined {
  const isKnown = Boolean(taskId) && step !== 'checking' && Number.isFinite(progress);
  return isKnown ? Math.min(100, Math.max(0, Number(progress))) : undefined;
}
