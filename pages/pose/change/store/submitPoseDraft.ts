import type { PoseChangeDraft } from '../../../../contracts/pose/buildPoseSubmitBody';
import { announced } from '../../../base/announce';
import { withMinimumDuration } from '../../../base/withMinimumDuration';
import { hasSettings } from '../../../forms/batch/restoredSettings';
import { noMessage } from '../../../ui/Tone';
import { PoseScopeChangedError } from '../../assertStillCurrent';
import { listStudioPoseTemplates, listStudioReadyPoses } from '../library/studioListings';
import { DUPLICATE_REFUSAL, hasPendingDuplicatePose } from '../submit/hasPendingDuplicatePose';
import { failureFields, poseFailure, RECONNECTING } from '../submit/poseErrors';
import { pickSmartPoseSources, type SmartPoseSource } from '../submit/poseSources';
import {
  type PoseBatchProgress,
  type PoseSubmitter,
  submitPoseBatch,
  submitSinglePose,
} from '../submit/poseSubmitters';
import type { PoseContext } from './createPoseContext';
import type { PoseFolder } from './createPoseFolder';
import type { PoseTracker } from './createPoseTracker';
import { rememberPosePress } from './lastPosePresses';
import type { PoseState } from './PoseState';
import {
  canSubmitPose,
  chosenFolder,
  isFolderBatch,
  knownStatuses,
  modeDraft,
  orderedPoses,
  ownPoseSources,
  photoAddresses,
  planPictures,
  repeatedPress,
  templateSources,
} from './poseDraft';
import { upsertPoseTaskCards } from './poseTaskCards';
import { unfinishedPoses } from './unfinishedPoses';

interface Submission {
  context: PoseContext;
  tracker: PoseTracker;
  submitter: PoseSubmitter;
}

/**
 * Sends the draft as the form `shown` at the press had it, whatever the user does meanwhile. It stops quietly when the
 * account changes; what has left by then is in the journal. False when nothing was started.
 */
export async function submitPoseDraft(
  context: PoseContext,
  tracker: PoseTracker,
  folder: PoseFolder,
  shown: PoseState,
): Promise<boolean> {
  const { api, pending, get, set } = context;
  const { capabilities } = shown;
  const { isCurrent } = context;
  if (!capabilities || !isCurrent() || get().busy || !canSubmitPose(shown)) return false;
  const repeated = repeatedPress(shown);
  if (repeated) {
    context.say(repeated);
    return false;
  }
  const submitter = { api, pending, capabilities, outputDir: chosenFolder(shown), isCurrent };
  // Other photos are ordered with the restored settings: they are the form's own now.
  const form = unfinishedPoses(shown);
  const isContinued =
    (form?.order && hasSettings(form.first, form.settings, form.order)) || planPictures(shown).existing > 0;
  set({ busy: true, message: noMessage, isInUse: true, ...(!isContinued && { restored: undefined }) });
  if (shown.mode === 'image') rememberPosePress(context, shown);
  const sending = isFolderBatch(shown)
    ? folder.run(shown, submitter, tracker.firstQuery)
    : submitPhoto({ context, tracker, submitter }, shown);
  await withMinimumDuration(
    sending.catch((error) => {
      if (!(error instanceof PoseScopeChangedError))
        set({ message: announced('模特换姿', poseFailure(error)) });
    }),
  );
  set({ busy: false, isUploadingPhoto: false });
  return true;
}

async function submitPhoto(submission: Submission, shown: PoseState): Promise<void> {
  const { context, tracker, submitter } = submission;
  const { pending, get, set } = context;
  const { photo, smartSource } = shown;
  const draft = modeDraft(shown);
  const [photoAddress] = photoAddresses(shown);
  const isNewPhoto = !draft.customerAssetId;
  if (photo) {
    set({ isUploadingPhoto: true });
    draft.customerAssetId = await pending.photoAsset(photo, draft.customerAssetId);
    const { customerAssetId } = draft;
    set({ isUploadingPhoto: false, ...(get().photo === photo && { customerAssetId }) });
    if (!submitter.isCurrent()) return;
  }
  // Only with its asset id can the photo be compared with those of earlier requests.
  if (hasPendingDuplicatePose(get().journal, draft, knownStatuses(get())))
    return context.say(DUPLICATE_REFUSAL);

  if (draft.mode === 'text' && draft.count === 1) return submitSingle(submission, draft);
  if (draft.mode === 'image') {
    const { kept, count, note } = planPictures(get(), orderedPoses(shown), [draft.customerAssetId]);
    // The form couldn't say so before.
    if (note && isNewPhoto) return context.say(note);
    Object.assign(draft, { poseSources: draft.poseSources?.filter((_, place) => !kept[place]), count });
  }
  const poseSources =
    draft.mode === 'smart' ? await drawPoses(submission, smartSource, draft.count) : draft.poseSources;
  await submitPoseBatch(submitter, { ...draft, poseSources }, { photoAddress }, (progress) => {
    showProgress(context, progress);
    if (progress.mainTaskId) void tracker.firstQuery(progress.mainTaskId);
  });
}

async function submitSingle(
  { context, tracker, submitter }: Submission,
  draft: PoseChangeDraft,
): Promise<void> {
  const known = new Set(context.get().journal);
  try {
    const task = await submitSinglePose(submitter, draft);
    if (!task) return;
    context.set({ shownTaskId: task.mainTaskId });
    tracker.applySnapshot(task);
    void tracker.firstQuery(task.mainTaskId);
  } catch (error) {
    const isOpen = context
      .get()
      .journal.some((entry) => !known.has(entry) && entry.status === 'submit_unknown');
    if (!isOpen) throw error;
    // Makes room for the task once its lookup finds it, and doesn't invite a second payment meanwhile.
    context.set({ shownTaskId: '' });
    context.say(RECONNECTING);
    context.keepWhile(context.isReconnecting);
  }
}

async function drawPoses(
  { context, submitter: { isCurrent } }: Submission,
  smartSource: SmartPoseSource,
  count: number,
) {
  const { api, set } = context;
  context.say('正在检查姿势来源…', 'working');
  try {
    const candidates =
      smartSource === 'system'
        ? templateSources(await listStudioPoseTemplates(api, isCurrent))
        : ownPoseSources(await listStudioReadyPoses(api, isCurrent));
    return pickSmartPoseSources(smartSource, candidates, count);
  } finally {
    set({ message: noMessage });
  }
}

/** The journal decides what a failure means: with an entry the request is open, or its quote went stale. */
function showProgress({ pending, get, set }: PoseContext, { error, ...card }: PoseBatchProgress): void {
  const entry = card.status === 'failed' ? pending.find(card.clientRequestId) : undefined;
  const failure = entry?.status === 'submit_unknown' ? { error: RECONNECTING } : failureFields(error);
  const outcome = { status: entry?.status ?? card.status, mainTaskId: entry?.mainTaskId ?? card.mainTaskId };
  set({
    cards: upsertPoseTaskCards(get().cards, [{ ...card, ...outcome, ...(error ? failure : { error: '' }) }]),
  });
}
