import { type PoseChangeDraft, preflightPoseDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { poseCountChoices } from '../../../../contracts/pose/filterPoseCapabilities';
import { isPosePhotoSize, type PoseTemplate } from '../../../../contracts/pose/poseAssets';
import type { PoseSource } from '../../../../contracts/pose/poseRequests';
import { initialOutputDir, outputFolderRefusal } from '../../../api/outputFolders';
import { isAfterPress } from '../../../base/pressSeries';
import { surroundings } from '../../../base/surroundings';
import { JUST_MADE, lostNote, MADE_BEFORE } from '../../../tasks/generation-v2/planOrder';
import { PICTURES_KEPT_MS } from '../../../tasks/records/madePictures';
import { RANKS } from '../../../tasks/records/pictureState';
import { fileAddress } from '../../../tasks/records/requestKey';
import type { Repeating } from '../../../tasks/records/requestStage';
import { JUST_SENT } from '../../../tasks/records/unansweredRequests';
import { canGenerateWith, type ReadyMannequinPose } from '../library/studioListings';
import {
  DUPLICATE_REFUSAL,
  hasPendingDuplicatePose,
  hasSameSettings,
} from '../submit/hasPendingDuplicatePose';
import { repeatingOfEntry } from '../submit/poseEntryStage';
import {
  haveSameSettings,
  isPlanAccepted,
  type PoseFolderBatch,
  type PoseFolderSettings,
  poseFolderMismatch,
  settingsOfPlan,
  settingsOfRequest,
} from '../submit/poseFolderBatch';
import { type PosePendingEntry, poseOf } from '../submit/posePendingJournal';
import { poseSourceKey, poseSourceOfKey } from '../submit/poseSources';
import type { PoseSave, PoseState } from './PoseState';

export const isFolderBatch = ({ mode, folderMode }: PoseState): boolean => mode === 'image' && folderMode;

/** Without its page, the workspace saves where the page would. */
export const chosenFolder = ({ outputDir }: PoseState): string =>
  outputDir || initialOutputDir('pose_studio', 'domestic');

/** While a plan is frozen, its model, ratio, size and poses rule the draft. */
export const frozenPlan = (state: PoseState): PoseFolderBatch | null =>
  isFolderBatch(state) ? state.plan : null;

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

/** Of the single photo, once it is uploaded. Its requests know the newest: another upload can change it. */
function photoAssetId({ photo, journal, customerAssetId }: PoseState): string {
  const address = photo && fileAddress(photo);
  const known = journal.findLast(({ photoAddress }) => photoAddress === address);
  return known?.body.customerAssetId ?? customerAssetId;
}

/** What the form describes. Smart mode gets its poses only when it is sent. */
export function modeDraft(state: PoseState): PoseChangeDraft & { aspectRatio: string } {
  const { mode, modelId, aspectRatio, count, textPrompt } = state;
  const customerAssetId = photoAssetId(state);
  const { sizeTier = '1K', generationMode = 'standard' } = chosenOption(state) ?? {};
  const draft = { mode, modelId, customerAssetId, aspectRatio, count, sizeTier, generationMode };
  if (mode === 'text') return { ...draft, textPrompt };
  if (mode === 'smart') return { ...draft, conditionKind: 'mannequin' };
  const poseSources = chosenPoseSources(state);
  return { ...draft, conditionKind: 'mannequin', poseSources, count: poseSources.length };
}

function orderedSettings(state: PoseState): PoseFolderSettings {
  const plan = frozenPlan(state);
  return plan ? settingsOfPlan(plan) : settingsOfRequest(modeDraft(state));
}

/** One request of the draft, with placeholders for what is only known when it is sent. */
function preflightDraft(state: PoseState): PoseChangeDraft {
  const draft = modeDraft(state);
  const drawable = () =>
    state.smartSource === 'system' ? templateSources(state.templates) : ownPoseSources(state.readyPoses);
  return {
    ...draft,
    ...orderedSettings(state),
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

/** What an order brings back with its photos. */
export interface OrderedPoses extends PoseFolderSettings {
  selection: readonly string[];
}

export const orderedPoses = (state: PoseState): OrderedPoses => ({
  ...orderedSettings(state),
  selection: chosenPoseSources(state).map(poseSourceKey),
});

/** Names the chosen photos as journal entries do. */
export function photoAddresses(state: PoseState): string[] {
  if (isFolderBatch(state)) return state.folderPhotos.map(({ file }) => fileAddress(file));
  return state.photo ? [fileAddress(state.photo)] : [];
}

/** The same, but a single photo has its asset id once it is uploaded: it may be known by another name. */
function knownPhotos(state: PoseState): string[] {
  const assetId = isFolderBatch(state) ? '' : photoAssetId(state);
  return assetId ? [assetId] : photoAddresses(state);
}

interface PoseRequest {
  /** What ordering the picture again would do. */
  repeating: Repeating;
  entry?: PosePendingEntry;
}

/** For each picture of an order, photo by photo, the request that decides. Photos have their address or asset id. */
export function poseRequests(
  state: PoseState,
  photos: readonly string[],
  order: OrderedPoses,
): PoseRequest[] {
  const { journal, saves } = state;
  const statuses = knownStatuses(state);
  const known = new Map<string, PoseRequest>();
  const asked = new Set<string | undefined>(photos);
  for (const entry of journal) {
    const { body, photoAddress, sentAt = 0, mainTaskId = '' } = entry;
    if (!asked.has(photoAddress) && !asked.has(body.customerAssetId)) continue;
    // Not `isWithin`: a clock that was set back makes no picture old.
    const isFresh = surroundings.now() - sentAt < PICTURES_KEPT_MS;
    if (body.mode !== 'image' || !isFresh || !haveSameSettings(order, body)) continue;
    const isLost = saves[mainTaskId]?.message.unsaved === 'lost';
    const repeating = isLost ? 'lost' : repeatingOfEntry(entry, statuses);
    for (const photo of [photoAddress, body.customerAssetId]) {
      const name = `${photo} ${poseOf(entry)}`;
      const other = known.get(name)?.repeating ?? 'anew';
      if (RANKS.indexOf(repeating) <= RANKS.indexOf(other)) known.set(name, { repeating, entry });
    }
  }
  return photos.flatMap((photo) =>
    order.selection.map((pose): PoseRequest => known.get(`${photo} ${pose}`) ?? { repeating: 'anew' }),
  );
}

/**
 * What a press asks for: the pictures that are missing. When all are made, it asks for those anew that the service
 * doesn't give, else for all.
 */
export function planPictures(state: PoseState, order = orderedPoses(state), photos = knownPhotos(state)) {
  const requests = poseRequests(state, photos, order);
  const countOf = (...wanted: Repeating[]) =>
    requests.filter(({ repeating }) => wanted.includes(repeating)).length;
  const [missing, lost] = [countOf('anew'), countOf('lost')];
  const isAnew = requests.length > 0 && missing + countOf('wait') === 0;
  const isAsked = ({ repeating }: PoseRequest) =>
    isAnew ? lost === 0 || repeating === 'lost' : repeating === 'anew';
  const madeNote = lost > 0 ? lostNote(lost < requests.length) : MADE_BEFORE;
  return {
    /** Of those that it leaves out, the requests, each at the place of its picture. */
    kept: requests.map((request) => (isAsked(request) ? undefined : request.entry)),
    count: requests.filter(isAsked).length,
    /** Said of pictures that exist and are paid for once more. */
    note: isAnew ? madeNote : '',
    missing,
    /** Also those that are being made. */
    existing: requests.length - missing,
  };
}

export function hasDuplicateInFlight(state: PoseState): boolean {
  if (!isFolderBatch(state))
    return hasPendingDuplicatePose(state.journal, modeDraft(state), knownStatuses(state));
  if (state.plan) return false;
  const { count, existing } = planPictures(state);
  return existing > 0 && count === 0;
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
  const { templates, readyPoses, selection } = state;
  const isReady = ({ templateId, conditionReceiptId }: PoseSource) =>
    templateId
      ? templates.some((template) => template.templateId === templateId)
      : readyPoses.some((pose) => pose.receiptId === conditionReceiptId && canGenerateWith(pose));
  const unready = selection.map(poseSourceOfKey).filter((source) => !isReady(source));
  if (unready.length === 0) return '';
  const hasTemplate = unready.some(({ templateId }) => templateId);
  // An earlier order can bring its poses back before the library is there.
  if (templates.length === 0 && (hasTemplate || readyPoses.length === 0)) return '姿势库正在加载，请稍候';
  return hasTemplate ? '所选模板已失效，请重新选择' : '所选人偶姿势尚未就绪，请重新选择';
}

/** The first reason why the draft can't be sent; empty when it can. */
export function poseSubmitBlocker(state: PoseState): string {
  const { mode, availability, capabilities } = state;
  if (availability[mode] !== 'available') return '当前换姿模式尚未就绪，请重新检查模式';
  const inputProblem = outputFolderRefusal(state.outputDir) || modelInputProblem(state);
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
