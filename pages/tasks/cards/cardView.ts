import { recordText } from '../../../contracts/values/fieldText';
import { imageModelDisplayName, imageModelResolutionOptions } from '../../../contracts/values/imageModels';
import { videoModelLabelById } from '../../../contracts/video/videoFormOptions';
import { type GenerationTask, isLegacyMultiImageTask } from '../records/GenerationTask';
import { readablePrompt } from '../records/recordLabels';
import { isPartlyMade } from '../records/requestStage';
import { publicTaskCode } from '../records/taskDisplay';
import {
  type CardAction,
  type CardPlace,
  cardActions,
  isCompact,
  isTerse,
  type SaveTarget,
  saveTarget,
} from './cardActions';
import { pointsText } from './cardPoints';
import { type CardState, type CardStep, cardState, MADE_AGAIN } from './cardState';
import { type PoseOverlay, poseOverlay } from './poseOverlay';

export interface CardView extends CardState {
  title: string;
  /** The title, and what tells the card from others with the same one. */
  name: string;
  /** False for finished cards on picture pages, and where the frame tells it. */
  isStateShown: boolean;
  /** The reason and the buttons stay visible while the task needs the user. */
  needsUser: boolean;
  /** Under the title: what was made, or asked for, in a few words each. */
  lines: readonly string[];
  isCompact: boolean;
  /** Without a picture, a terse card has a single details button beside the request summary. */
  isTerse: boolean;
  /** Some of the pictures were not generated. */
  isPartial: boolean;
  /** It takes so long that it is queried less often. */
  isSlow: boolean;
  model: string;
  overlay?: PoseOverlay;
  /** Percent, when known. */
  progress?: number;
  actions: readonly CardAction[];
  saveTarget: SaveTarget;
  /** The third is what a button beside it copies. */
  facts: readonly (readonly [label: string, value: string, copied?: string])[];
}

/** Of a prompt, in the name of its card. */
const NAMED_CHARACTERS = 24;

const NEEDS_USER: readonly CardStep[] = ['waiting', 'unsaved', 'stopped', 'failed'];

const joined = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(' · ');

const modelLabel = ({ page, selectedClientModel: model = '' }: GenerationTask): string =>
  page === 'video' && model ? videoModelLabelById(model) : imageModelDisplayName(model);

/** The texts and actions of a task's card. */
export function cardView(task: GenerationTask, place: CardPlace): CardView {
  const { page, title, taskId, outputDir } = task;
  const isBatchCard = place.appearance && (page === 'pose_generation' || page === 'outfit_batch');
  const { count, isPartial } = countOf(task, place.images);
  const told = place.isMadeAgain ? MADE_AGAIN : cardState(task);
  const isPartOnly = isPartial && told.step === 'done';
  const state: CardState = isPartOnly ? { ...told, word: '部分完成', tone: 'warning' } : told;
  const prompt = ownPrompt(task);
  const overlay =
    place.appearance && page === 'pose_generation' && !place.isMadeAgain
      ? poseOverlay(task, state, place.images.length > 0)
      : undefined;
  const isSilent = place.images.length > 0 && (state.step === 'saving' || state.tone === 'success');
  return {
    ...state,
    title: title || '生成任务',
    name: [title || '生成任务', readablePrompt(prompt).slice(0, NAMED_CHARACTERS)].filter(Boolean).join('：'),
    isStateShown: !overlay && (!place.appearance || !isSilent),
    needsUser: NEEDS_USER.includes(state.step),
    lines: linesOf(task, place, count, state),
    isCompact: isCompact(task, place),
    isTerse: isTerse(task, place),
    isPartial: isPartial || isPartlyMade(task),
    isSlow: state.step === 'running' && state.reason === 'busy',
    model: modelLabel(task),
    overlay,
    progress: shownProgress(task, state),
    actions: cardActions(task, state, place),
    saveTarget: saveTarget(task, state, place),
    facts: [
      ...(isBatchCard ? [['任务名称', title || '生成任务'] as const] : []),
      ['任务', codeOf(task)],
      // Without a task id, support finds the request only by this.
      ...(!taskId && isNumberAsked(state) ? [['请求编号', task.id, task.id] as const] : []),
      ['状态', state.word],
      [state.word === '等待回执确认' ? '预扣点数' : '费用', pointsText(task)],
      ['保存位置', outputDir || '未选择目录'],
      ...(prompt ? [['画面描述', readablePrompt(prompt), prompt] as const] : []),
    ],
  };
}

/** What the user wrote. Other pages write the prompt themselves. */
const ownPrompt = ({ page, regenerateRequest }: GenerationTask): string =>
  page === 'multi_image' ? recordText(regenerateRequest?.payload, ['prompt']) : '';

/** Until the service has named its task, the request's own number; its id can end with a word, such as "main_images". */
const codeOf = ({ id, taskId }: GenerationTask): string =>
  publicTaskCode(taskId) || `任务 ${(id.match(/[\da-f]{6,}/g)?.at(-1) ?? id).slice(-6)}`;

function linesOf(task: GenerationTask, place: CardPlace, count: string, { message }: CardState): string[] {
  // The note in brackets helps to choose a model, and would take the line's room.
  const model = modelLabel(task).replace(/（.*/, '');
  const resolution = resolutionLabel(task);
  if (!place.appearance) {
    const points = pointsText(task);
    return [codeOf(task), joined(count, model, resolution, message.includes(points) ? '' : points)];
  }
  if (place.images.length > 0) return [joined(model || '生成图片', count)];
  const { 比例: ratio, 分辨率: tier } = task.details ?? {};
  return isTerse(task, place) ? [joined(model, ratio, resolution || tier)] : [];
}

const isNumberAsked = ({ step, message }: CardState): boolean =>
  step === 'stopped' || step === 'checking' || message.includes('请求编号');

function countOf(task: GenerationTask, images: readonly string[]): { count: string; isPartial: boolean } {
  const { outputCount, generationOriginalResultImages: originals, generationTerminalReceipt: end } = task;
  const canBePartial = end?.partial_success || isPartlyMade(task) || isLegacyMultiImageTask(task);
  const delivered = canBePartial ? originals?.length || images.length : 0;
  const isPartial = delivered > 0 && delivered < Number(outputCount);
  const count = isPartial ? `${delivered}/${outputCount}` : outputCount || images.length || 1;
  return { count: `${count} ${task.page === 'video' ? '个' : '张'}`, isPartial };
}

function resolutionLabel({ selectedClientModel, regenerateRequest, details }: GenerationTask): string {
  const payload = regenerateRequest?.payload;
  const options = imageModelResolutionOptions(selectedClientModel || recordText(payload, ['model']));
  const asked = recordText(payload, ['resolution', 'size'], details?.清晰度);
  return options.find(({ value }) => value === asked)?.label ?? '';
}

/** The percentage comes from the service's task and is shown only while it is recent. */
function shownProgress({ taskId, progress }: GenerationTask, { step }: CardState): number | undefined {
  const isKnown = Boolean(taskId) && step !== 'checking' && Number.isFinite(progress);
  return isKnown ? Math.min(100, Math.max(0, Number(progress))) : undefined;
}
