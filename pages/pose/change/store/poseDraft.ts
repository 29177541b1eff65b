import { type PoseChangeDraft, preflightPoseDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { poseCountChoices } from '../../../../contracts/pose/filterPoseCapabilities';
import { isPosePhotoSize, type PoseTemplate } from '../../../../contracts/pose/poseAssets';
import type { PoseSource } from '../../../../contracts/pose/poseRequests';
import { isAfterPress } from '../../../base/pressSeries';
import { surroundings } from '../../../base/surroundings';
import { JUST_MADE, lostNote, MADE_BEFORE } from '../../../tasks/generation-v2/planOrder';
import { PICTURES_KEPT_MS } from '../../../tasks/records/madePictures';
import { JUST_SENT } from '../../../tasks/records/unansweredRequests';
import { canGenerateWith, type ReadyMannequinPose } from '../library/studioListings';
import {
  DUPLICATE_REFUSAL,
  hasPendingDuplicatePose,
  hasSameSettings,
} from '../submit/hasPendingDuplicatePose';
import { repeatingOfEntry } from '../submit/poseEntryStage';
import {
  earlierJobs,
  isPlanAccepted,
  type PoseFolderBatch,
  type PoseFolderJob,
  poseFolderMismatch,
} from '../submit/poseFolderBatch';
import { type PosePendingEntry, requestIdOf } from '../submit/posePendingJournal';
import { poseSourceKey, poseSourceOfKey } from '../submit/poseSources';
import type { PoseSave, PoseState } from './PoseState';

export const isFolderBatch = ({ mode, folderMode }: PoseState): boolean => mode === 'image' && folderMode;

/** While a plan is frozen, its model, ratio, size and poses rule the draft. */
export const frozenPlan = (state: PoseState): PoseFolderBatch | null =>
  isFolderBatch(state) ? state.plan : null;

/** A new batch leaves out what it has made. */
export const storedPlan = ({ plan, lastPlan }: PoseState): PoseFolderBatch | null => plan ?? lastPlan;

export const chosenModel = ({ capabilities, modelId }: PoseState) =>
  capabilities?.models.find((model) => model.modelId === modelId);

export const chosenOption = (state: PoseState) => chosenModel(state)?.options[state.optionIndex];

export const allowedCounts = (state: PoseState): readonly number[] =>
  poseCountChoices(state.mode, chosenOption(state)?.countValues ?? []);

export function chosenPoseSources(state: PoseState): PoseSource[] {
  const plan = frozenPlan(state);
  if (!plan) return state.selection.map(poseSourceOfKey);
  return plan.jobs.filter(({ photoKey }) => photoKey === plan.photos[0]?.key).map(({ source }) => source);
}

export const templateSources = (templates: readonly PoseTemplate[]): PoseSource[] =>
  templates.flatMap(({ templateId }) => (templateId?.trim() ? [{ templateId: templateId.trim() }] : []));

export const ownPoseSources = (poses: readonly ReadyMannequinPose[]): PoseSource[] =>
  poses.filter(canGenerateWith).map(({ receiptId }) => ({ conditionReceiptId: receiptId }));

/** What the form describes. Smart mode gets its poses only when it is sent. */
export function modeDraft(state: PoseState): PoseChangeDraft & { aspectRatio: string } {
  const { mode, modelId, customerAssetId, aspectRatio, count, textPrompt } = state;
  const { sizeTier = '1K', generationMode = 'standard' } = chosenOption(state) ?? {};
  const draft = { mode, modelId, customerAssetId, aspectRatio, count, sizeTier, generationMode };
  if (mode === 'text') return { ...draft, textPrompt };
  if (mode === 'smart') return { ...draft, conditionKind: 'mannequin' };
  const poseSources = chosenPoseSources(state);
  return { ...draft, conditionKind: 'mannequin', poseSources, count: poseSources.length };
}

/** One request of the draft, with placeholders for what is only known when it is sent. */
function preflightDraft(state: PoseState): PoseChangeDraft {
  const draft = modeDraft(state);
  const { modelId, sizeTier, generationMode, aspectRatio } = frozenPlan(state) ?? draft;
  const drawable = () =>
    state.smartSource === 'system' ? templateSources(state.templates) : ownPoseSources(state.readyPoses);
  return {
    ...draft,
    modelId,
    sizeTier,
    generationMode,
    aspectRatio,
    count: 1,
    customerAssetId: draft.customerAssetId || 'local-selection-preflight',
    poseSources: (state.mode === 'smart' ? drawable() : draft.poseSources)?.slice(0, 1),
  };
}

/**
 * The last known status of each task: a snapshot is newer than the history. Pictures that can still be saved are
 * under way.
 */
export const knownStatuses = (
  { savedTasks, history, tasks, saves }: Pick<PoseState, 'savedTasks' | 'history' | 'tasks' | 'saves'>,
  isUnderWay = ({ isSaving, message }: PoseSave) => isSaving || message.unsaved === 'retried',
): Map<string, string> =>
  new Map([
    ...Object.keys(savedTasks).map((taskId): [string, string] => [taskId, 'completed']),
    ...[...history, ...Object.values(tasks)].map(({ mainTaskId, status }): [string, string] => [
      mainTaskId,
      status,
    ]),
    ...Object.entries(saves).flatMap(([taskId, save]): [string, string][] =>
      isUnderWay(save) ? [[taskId, 'saving']] : [],
    ),
  ]);

/**
 * Why a press is none of its own: the clicks go on from the press that has sent the same text or draw, or from before
 * an equal picture was finished. Empty when it orders pictures.
 */
export function repeatedPress(state: PoseState): string {
  if (isFolderBatch(state)) return '';
  const draft = modeDraft(state);
  const statuses = knownStatuses(
    state,
    ({ message, endedAt }) => message.tone === 'success' && isAfterPress(endedAt),
  );
  if (hasPendingDuplicatePose(state.journal, draft, statuses)) return JUST_MADE;
  const isSame = (entry: PosePendingEntry) =>
    isAfterPress(entry.sentAt) &&
    repeatingOfEntry(entry, statuses) !== 'anew' &&
    hasSameSettings(entry.body, draft) &&
    entry.body.textPrompt === draft.textPrompt;
  return draft.mode !== 'image' && state.journal.some(isSame) ? JUST_SENT : '';
}

/** Whether a request's picture is made. */
function pictureChecker(state: PoseState) {
  const statuses = knownStatuses(state);
  return (entry: PosePendingEntry) => ['made', 'held'].includes(repeatingOfEntry(entry, statuses));
}

/** The service hasn't given the picture for a long time. */
const isLost = ({ saves }: PoseState, { mainTaskId = '' }: PosePendingEntry): boolean =>
  saves[mainTaskId]?.message.unsaved === 'lost';

/** What a press says of `count` pictures that are made, if it orders `lost` or else all of them once more. */
const paidAgainNote = (lost: number, count: number): string =>
  lost > 0 ? lostNote(lost < count) : MADE_BEFORE;

/**
 * Which of the chosen poses a press orders: those without a picture. When each has one, those anew whose pictures the
 * service doesn't give, else all.
 */
export function planPoses(state: PoseState, draft: PoseChangeDraft = modeDraft(state)) {
  const { poseSources: poses = [] } = draft;
  const statuses = knownStatuses(state);
  const requests = state.journal.filter(
    (entry) =>
      hasSameSettings(entry.body, draft) &&
      // Not `isWithin`: a clock that was set back makes no picture old.
      surroundings.now() - (entry.sentAt ?? 0) < PICTURES_KEPT_MS,
  );
  const made = requests.filter(pictureChecker(state));
  const posesWithout = (entries: readonly PosePendingEntry[]) => {
    const keys = new Set(entries.flatMap(({ body }) => body.poseSources?.map(poseSourceKey) ?? []));
    return poses.filter((source) => !keys.has(poseSourceKey(source)));
  };
  const unmade = posesWithout(made);
  const isAnew = poses.length > 0 && unmade.length === 0;
  const lost = isAnew ? posesWithout(made.filter((entry) => !isLost(state, entry))) : [];
  const asked = isAnew && lost.length === 0 ? poses : [...unmade, ...lost];
  const note = isAnew ? paidAgainNote(lost.length, poses.length) : '';
  const known = requests.filter((entry) => repeatingOfEntry(entry, statuses) !== 'anew');
  const missing = posesWithout(known).length;
  return { asked, count: asked.length, note, missing, existing: poses.length - missing };
}

/**
 * The same for a new folder batch: it leaves out what the last one has made or is making. `earlier` are the jobs of
 * these pictures, at the places of their new ones.
 */
export function planFolder(state: PoseState) {
  const { lastPlan, folderPhotos, journal } = state;
  const poses = chosenPoseSources(state);
  const count = folderPhotos.length * poses.length;
  if (!lastPlan || count === 0) return { earlier: [], count, note: '' };
  const entries = new Map(journal.map((entry) => [requestIdOf(entry), entry]));
  const [hasPicture, statuses] = [pictureChecker(state), knownStatuses(state)];
  const isMade = (job: PoseFolderJob) => {
    const entry = entries.get(job.clientRequestId);
    // Entries are removed when nothing is left to do for them.
    return entry ? hasPicture(entry) : job.status === 'accepted';
  };
  const isBeingMade = ({ clientRequestId }: PoseFolderJob) => {
    const entry = entries.get(clientRequestId);
    return entry !== undefined && repeatingOfEntry(entry, statuses) === 'wait';
  };
  const known = earlierJobs(lastPlan, folderPhotos, poses, modeDraft(state));
  const earlier = known.map((job) => (job && (isMade(job) || isBeingMade(job)) ? job : undefined));
  const missing = earlier.filter((job) => !job).length;
  if (missing > 0 || earlier.some((job) => job && isBeingMade(job)))
    return { earlier, count: missing, note: '' };
  const kept = earlier.map((job) => {
    const entry = entries.get(job?.clientRequestId ?? '');
    return entry && isLost(state, entry) ? undefined : job;
  });
  const lost = kept.filter((job) => !job).length;
  const note = paidAgainNote(lost, count);
  return lost > 0 ? { earlier: kept, count: lost, note } : { earlier: [], count, note };
}

/**
 * What a press of either form asks for, and how many of the form's pictures are missing or exist. Those that are being
 * made exist.
 */
export function plannedPictures(state: PoseState) {
  if (!isFolderBatch(state)) return planPoses(state);
  const { count, note } = planFolder(state);
  const missing = note ? 0 : count;
  const total = state.folderPhotos.length * chosenPoseSources(state).length;
  return { count, note, missing, existing: total - missing };
}

export function hasDuplicateInFlight(state: PoseState): boolean {
  if (!isFolderBatch(state))
    return hasPendingDuplicatePose(state.journal, modeDraft(state), knownStatuses(state));
  const { earlier, count } = planFolder(state);
  return !state.plan && earlier.length > 0 && count === 0;
}

function modelInputProblem(state: PoseState): string {
  const { photo, plan, folderPhotos } = state;
  if (isFolderBatch(state)) {
    if (plan && isPlanAccepted(plan)) return '本批已提交；如需处理其他文件夹请新建批次';
    if (state.isReadingFolder || folderPhotos.length === 0) return '请先选择含模特图的文件夹';
    return plan ? poseFolderMismatch(plan, folderPhotos) : '';
  }
  if (!photo) return '请先选择模特图片';
  return isPosePhotoSize(photo.size) ? '' : '模特图片须大于 0 且不超过 20 MiB';
}

function poseChoiceProblem(state: PoseState): string {
  if (chosenPoseSources(state).length === 0) return '请先选择至少 1 张已确认的姿势参考图';
  if (!allowedCounts(state).includes(1)) return '当前模型规格不支持单张姿势任务，请切换模型规格';
  // A frozen plan has its own poses, and the library can't be opened to mend the selection.
  if (frozenPlan(state)) return '';
  // An earlier order can bring its poses back sooner.
  if (state.templates.length === 0) return '姿势库正在加载，请稍候';
  const selected = state.selection.map(poseSourceOfKey);
  const isListed = (id: string) => state.templates.some(({ templateId }) => templateId === id);
  const isReady = (id: string) =>
    state.readyPoses.some((pose) => pose.receiptId === id && canGenerateWith(pose));
  if (selected.some(({ templateId: id }) => id && !isListed(id))) return '所选模板已失效，请重新选择';
  return selected.some(({ conditionReceiptId: id }) => id && !isReady(id))
    ? '所选人偶姿势尚未就绪，请重新选择'
    : '';
}

/** The first reason why the draft can't be sent; empty when it can. */
export function poseSubmitBlocker(state: PoseState): string {
  const { mode, availability, capabilities } = state;
  if (availability[mode] !== 'available') return '当前换姿模式尚未就绪，请重新检查模式';
  const inputProblem = modelInputProblem(state);
  if (inputProblem) return inputProblem;
  if (!capabilities) return '模型能力尚未就绪';
  if (capabilities.models.length === 0) return '当前没有可用图片模型，请稍后重试或检查服务';
  const poseProblem = mode === 'image' ? poseChoiceProblem(state) : '';
  if (poseProblem) return poseProblem;
  return hasDuplicateInFlight(state)
    ? DUPLICATE_REFUSAL
    : preflightPoseDraft(preflightDraft(state), capabilities);
}

export function canSubmitPose(state: PoseState): boolean {
  const isIdle = state.active && !state.busy && !state.deletingAssetId && !state.dialog;
  return (
    isIdle &&
    allowedCounts(state).includes(state.mode === 'image' ? 1 : state.count) &&
    !poseSubmitBlocker(state)
  );
}

export function appendPromptWord(prompt: string, word: string): string {
  const text = prompt.trim().replace(/[，,。；;\s]+$/, '');
  return text ? `${text}，${word}` : word;
}
