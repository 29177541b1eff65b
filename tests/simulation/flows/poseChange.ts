/*
 * Simulates users who order pose changes in one of three ways: for two photos, by text prompts, or
 * for a folder of photos. Each history draws one way, and its user derives what is still wanted
 * from the workspace state, so progress survives a restart without a separate record. `act` first
 * deals with failed saves, capabilities and an own pose, and then lets the user take one step. The
 * service's paid tasks, the saved files and the journal together decide what was charged, what is
 * due and what is unfinished.
 */
import type { PoseUploadRequest } from '../../../contracts/bridge/poseChannels';
import { accountScopeOf } from '../../../pages/base/accountScope';
import { settingsOffer } from '../../../pages/forms/batch/restoredSettings';
import { poseSavedMarkerKey } from '../../../pages/pose/change/results/createPoseAutoSaver';
import { canStartNewBatch } from '../../../pages/pose/change/store/createPoseFolder';
import {
  createPoseWorkspace,
  type PoseWorkspace,
} from '../../../pages/pose/change/store/createPoseWorkspace';
import type { PoseState } from '../../../pages/pose/change/store/PoseState';
import { planPictures } from '../../../pages/pose/change/store/poseDraft';
import { unfinishedPoses } from '../../../pages/pose/change/store/unfinishedPoses';
import { poseEntryStage } from '../../../pages/pose/change/submit/poseEntryStage';
import type { PosePendingEntry } from '../../../pages/pose/change/submit/posePendingJournal';
import { poseSourceKey } from '../../../pages/pose/change/submit/poseSources';
import { posePreparationPhase } from '../../../pages/pose/mannequin/MannequinPreparation';
import { fileAddress } from '../../../pages/tasks/records/requestKey';
import { REPEATING } from '../../../pages/tasks/records/requestStage';
import { addPoseAsset } from '../../../service/pose/assetRoutes';
import { poseState } from '../../../service/pose/poseState';
import { poseSubject } from '../../../service/pose/poseSubject';
import { isOpen, resultUrls, type Task } from '../../../service/state/Task';
import { ACCOUNTS, type Flow } from '../Flow';
import { aPhoto } from '../forms/photoPages';
import { mayHaveForgotten } from '../forms/takenSettings';
import type { Chance } from '../world/Chance';
import type { World } from '../world/World';

const POSES = ['template:pose_t0000', 'template:pose_t0001'];
/** Longer than the simulated network ever takes to deliver a request. */
const LONGEST_DELIVERY_MS = 200_000;
const PROMPTS = ['叉腰', '坐姿'];
const [MODEL_PHOTO, ANOTHER_MODEL, POSE_PHOTO] = [aPhoto('model'), aPhoto('another'), aPhoto('pose')];
const FOLDER = ['a', 'b', 'c'].map(aPhoto);
/**
 * Joins the folder only for the second batch, which therefore has four photos instead of three.
 */
const ANOTHER = aPhoto('d');

/** Real hashing is asynchronous I/O, for which simulated time doesn't wait. */
const scanFolder = async (files: readonly File[]) =>
  files.map((file) => {
    // The name stands in for path, key and hash, so two files count as the same picture exactly
    // when their names match.
    const { name, size, type } = file;
    return { key: name, path: name, sha256: name, name, size, type, file };
  });

/**
 * Gives a journal entry the same form as the wishes: the prompt for a text order, otherwise the
 * key of its first pose source.
 */
const wishOf = ({ body }: PosePendingEntry) => body.textPrompt ?? poseSourceKey(body.poseSources?.[0] ?? {});

/**
 * Says how the request may be repeated, judged by its stage. Without a known task the status is
 * undefined and the entry alone decides.
 */
const repeating = (entry: PosePendingEntry, status?: string) => REPEATING[poseEntryStage(entry, { status })];

/** The wishes without a request, or whose requests all failed without a charge. */
const missing = ({ journal, tasks }: Pick<PoseState, 'journal' | 'tasks'>, wishes: string[]) =>
  wishes.filter((wish) =>
    journal
      .filter((entry) => wishOf(entry) === wish)
      .every((entry) => repeating(entry, tasks[entry.mainTaskId ?? '']?.status) === 'anew'),
  );

/** One step towards this selection; true once it is confirmed. */
function select({ library, getState }: PoseWorkspace, keys: string[]): boolean {
  // Needs several calls: one opens the library, later ones wait for the templates, and another
  // toggles and closes. Callers must submit only after it has returned true.
  const { dialog, selection, templates } = getState();
  // The joined keys are compared, so the order counts as well. A matching selection isn't enough
  // while no templates are loaded.
  if (!dialog && templates.length > 0 && selection.join() === keys.join()) return true;
  if (!dialog) library.openPoseLibrary();
  else if (!dialog.isLoadingTemplates) {
    // Toggling the old keys first clears them, and toggling the wanted ones then sets them. With A
    // selected and A and B wanted, A goes off and on again and B goes on.
    for (const key of [...dialog.selection, ...keys]) library.togglePoseSelection(key);
    // After a failed load of the templates the dialog is closed with false, so the next call finds
    // no confirmed selection and opens it again.
    library.closePoseLibrary(!dialog.templatesError);
  }
  return false;
}

/** Takes over the settings of an earlier order, if the form offers them. */
function acceptOffer({ getState, form }: PoseWorkspace): void {
  const unfinished = unfinishedPoses(getState());
  const offer = unfinished && settingsOffer({ ...unfinished, ...form });
  // An offer with this label is left alone. Without any offer both optional calls do nothing.
  if (offer?.label !== '改回') offer?.accept();
}

type PhotoSettings = Pick<PoseState, 'modelId' | 'aspectRatio'>;

const hasSettings = (body: Partial<PhotoSettings>, { modelId, aspectRatio }: PhotoSettings) =>
  body.modelId === modelId && body.aspectRatio === aspectRatio;

/**
 * Orders two photos in all poses, each with settings of its own, and sometimes begins anew with others. Once a photo has
 * pictures, the user relies on what the form restores.
 */
function photoUser(chance: Chance) {
  // Draws one of four combinations, so two draws may well be equal.
  const drawSettings = (): PhotoSettings => ({
    modelId: chance.pick(['image_gpt_2_5', 'image_nanoBanana2']),
    aspectRatio: chance.pick(['3:4', '9:16']),
  });
  const orders = [MODEL_PHOTO, ANOTHER_MODEL].map((photo) => ({ photo, settings: drawSettings() }));
  // Keeps all settings ever entered, including those that an order has since replaced, because
  // their requests may still be paid later.
  const entered = orders.map(({ settings }) => settings);

  // Only requests for this photo with exactly these settings fulfil the order. Giving the order
  // other settings therefore makes its poses missing again, although the earlier pictures exist.
  const missingOf = ({ journal, tasks }: PoseState, { photo, settings }: (typeof orders)[number]) =>
    missing(
      {
        journal: journal.filter(
          ({ photoAddress, body }) => photoAddress === fileAddress(photo) && hasSettings(body, settings),
        ),
        tasks,
      },
      POSES,
    );

  return {
    /** Whether the user has ever entered the settings of a request. */
    hasEntered: (body: Partial<PhotoSettings>) => entered.some((settings) => hasSettings(body, settings)),

    wanted: (state: PoseState) =>
      orders.flatMap((order) => missingOf(state, order).map((pose) => `${order.photo.name} in ${pose}`)),

    act(workspace: PoseWorkspace): void {
      const { form, getState } = workspace;
      const state = getState();
      // Computed afresh from the journal at each step, so a failed request that may be repeated
      // reopens its order.
      const open = orders.filter((order) => missingOf(state, order).length > 0);
      const shown = orders.find(({ photo }) => photo === state.photo);
      // With no open order, this falls back to the photo on show, which the user then checks
      // again.
      const [next = shown] = open;
      // Sometimes turns to the other photo, and comes back to this one later.
      const order = shown && open.includes(shown) && !chance.happens(0.1) ? shown : next;
      // Happens when the form shows neither photo and nothing is missing.
      if (!order) return;
      // Changing the photo takes up the whole step. The settings and poses follow in a later one,
      // when the form shows this photo.
      if (order !== shown) return void form.changePhoto(order.photo);
      // An impatient user presses again for what is still under way, which must be refused. Others choose the photo of a
      // complete order again, to see whether something is missing.
      const hasPictures = missingOf(state, order).length < POSES.length;
      // Only an order with one of its two poses under way can begin anew here. The form isn't
      // touched yet: the next steps find both poses missing and enter the new settings.
      if (hasPictures && open.includes(order) && chance.happens(0.05)) {
        order.settings = drawSettings();
        entered.push(order.settings);
        return;
      }
      // Before the first picture the user has to enter the settings by hand, and may also do so
      // later. Otherwise the form's offer must bring them back, or the request would carry
      // settings that were never entered.
      if (!hasPictures || mayHaveForgotten()) {
        if (state.modelId !== order.settings.modelId) form.changeModel(order.settings.modelId);
        form.changeRatio(order.settings.aspectRatio);
      } else acceptOffer(workspace);
      // A selection restored with the pictures is taken as it stands, without opening the library.
      // An empty one has to be made first.
      const isFilledIn = (hasPictures && getState().selection.length > 0) || select(workspace, POSES);
      // The plan is read after the form has changed. Any note on it keeps the user from
      // submitting.
      const paysAgain = planPictures(getState()).note !== '';
      if (isFilledIn && !paysAgain) void workspace.submitPoseDraft();
    },
  };
}

/** What is still wanted, and the next step towards it. */
const USERS = {
  text: {
    // The prompts are ordered one by one, as `act` takes only the first that is missing.
    wanted: (state: PoseState) => missing(state, PROMPTS),
    act(workspace: PoseWorkspace, [prompt]: string[]) {
      if (!prompt) return;
      workspace.form.changePrompt(prompt);
      void workspace.submitPoseDraft();
    },
  },
  /** Adds a photo when the first batch is under way, and begins another one for all of them. */
  folder: {
    // A plan of three photos always leaves a wish, since the second batch is yet to come. With
    // four photos, the jobs neither accepted nor of unknown outcome remain. Without a plan the
    // wish is 'plan'.
    wanted: ({ plan }: PoseState) =>
      plan?.photos.length === FOLDER.length
        ? ['another batch']
        : (plan?.jobs.flatMap(({ status }) =>
            status === 'accepted' || status === 'submit_unknown' ? [] : status,
          ) ?? ['plan']),
    act(workspace: PoseWorkspace, wanted: string[]) {
      const { plan, presses, folderMode, folderPhotos } = workspace.getState();
      if (!folderMode) workspace.form.setFolderMode(true);
      // Without a plan, no press gives 0, so the three photos are read. A single press gives 4,
      // which exceeds 3 and adds the fourth photo. An existing plan counts by its own number of
      // photos.
      const photos =
        (plan?.photos.length ?? presses.length * 4) > FOLDER.length ? [...FOLDER, ANOTHER] : FOLDER;
      // Each step does one thing: begin the next batch, read the folder, or submit. The new batch
      // has to come first, since the photos of the old one would otherwise be submitted again.
      if (plan?.photos.length === FOLDER.length && canStartNewBatch(workspace.getState()))
        workspace.folder.startNewPoseBatch();
      else if (folderPhotos.length === 0) void workspace.folder.readPoseFolder(photos);
      else if (wanted.length > 0) {
        // The form must take over the settings of an unfinished order by itself.
        if (unfinishedPoses(workspace.getState())?.isComplete) acceptOffer(workspace);
        // An existing plan is submitted without touching the selection. Only a first submission
        // has to choose the poses.
        if (plan || select(workspace, POSES)) void workspace.submitPoseDraft();
      }
    },
  },
};

function startHistory({ chance, time, service, network, host, storage }: World): ReturnType<Flow['start']> {
  const kind = chance.pick(['photo', 'text', 'folder'] as const);
  const photos = photoUser(chance);
  const user = kind === 'photo' ? photos : USERS[kind];
  const modelId = chance.pick(['image_gpt_2_5', 'image_nanoBanana2']);
  // Holds the accounts that don't, or no longer, upload a pose of their own. It starts empty for
  // the photo user, so there each account uploads once, and full for the others.
  const withoutOwnPose = new Set(kind === 'photo' ? [] : ACCOUNTS);
  const { state } = service;
  const owners = ACCOUNTS.flatMap((name) => state.accounts.named(name) ?? []);
  // A single saved result is enough for a task to count as being in the folder.
  const isInFolder = (task: Task) => host.saved.some(({ picture }) => resultUrls(task).includes(picture));
  // The bridge is shared by all accounts and gets no session, so it relies on the account that was
  // opened last.
  let signedIn = '';

  return {
    needsFullUuids: true,
    // Each entry names something that may be charged once, so a repeated entry means a double
    // charge. A logged submission without a status counts as successful. The model and ratio
    // belong to the key only for photo orders, where the same photo and poses may be ordered with
    // other settings.
    charged: () => [
      ...state.log.entries.flatMap(({ kind, clientRequestId, status }) =>
        kind === 'submit' && clientRequestId && (status ?? 200) < 400 ? `the request ${clientRequestId}` : [],
      ),
      ...service
        .paidTasks()
        .map(({ request: { customerAssetId, textPrompt, poseSources, modelId, aspectRatio } }) =>
          JSON.stringify([
            customerAssetId,
            textPrompt ?? poseSources,
            kind === 'photo' && [modelId, aspectRatio],
          ]),
        ),
      ...owners.flatMap((account) =>
        // Confirming a pose again is free.
        [...poseState({ state, account }).confirmations.values()].flatMap(({ preparation, charged }) =>
          charged > 0 ? preparation.preparationId : [],
        ),
      ),
    ],
    due: () => service.paidTasks().flatMap(resultUrls),
    // Catches a paid request whose model and ratio come from neither order, such as a mix of the
    // settings of both photos. The other users don't keep track of settings, so they are left out.
    violations: () =>
      service
        .paidTasks()
        .flatMap(({ id, request }) =>
          kind === 'photo' && !photos.hasEntered(request) ? `nobody has entered the settings of ${id}` : [],
        ),
    // A copy that the user has saved from the history is in the task list.
    isRecorded(picture) {
      // Answers true or undefined, never false: a missing marker doesn't prove that the picture is
      // unrecorded.
      const task = service.paidTasks().find((each) => resultUrls(each).includes(picture));
      return (
        storage.getItem(poseSavedMarkerKey(`actor-${task?.owner.id}`, task?.id ?? '')) === '1' || undefined
      );
    },
    bridge: () => ({
      async poseUploadAsset({ kind, filename }: PoseUploadRequest) {
        // Looked up before the upload begins, so a change of account during the wait doesn't give
        // the asset to someone else.
        const account = owners.find(({ username }) => username === signedIn);
        await network.upload();
        // Checked after the wait, so a network that fails during the upload fails the upload too.
        if (!account || network.isDown) throw new Error('POSE_UPLOAD_FAILED');
        const { assetId } = addPoseAsset({ state, account }, { kind, sha256: filename, url: service.origin });
        return { assetId, kind, size: MODEL_PHOTO.size };
      },
    }),

    open({ account, session, api, isCurrent }) {
      signedIn = account;
      const workspace = createPoseWorkspace(api, accountScopeOf(session), scanFolder);
      const { getState, form } = workspace;
      const close = workspace.mount();
      // Starts from what the service was paid for and not from the workspace, so a task that the
      // page has lost is noticed as well.
      const unsaved = () =>
        service.paidTasks().filter((task) => task.owner.username === account && !isInFolder(task));
      let settlingSince: number | undefined;
      // The clock starts with the first call and not when the page opens. A request of unknown
      // outcome holds up the end for at most 200 seconds from then, a busy workspace without
      // limit.
      const mayStillArrive = () => {
        settlingSince ??= time.now();
        const hasOpenRequest = getState().journal.some(({ status }) => status === 'submit_unknown');
        return getState().busy || (hasOpenRequest && time.now() - settlingSince < LONGEST_DELIVERY_MS);
      };
      workspace.setOutputDir('/pictures');
      workspace.setActive(true);
      form.changePhoto(MODEL_PHOTO);
      if (kind === 'text') workspace.setMode('text');

      return {
        close,
        act() {
          const now = getState();
          // On an inactive page the user does nothing until the fault below has brought the page
          // back.
          if (now.busy || !now.active) return;
          for (const { id } of unsaved())
            if (now.saves[id]?.message.tone === 'error') void workspace.saving.savePoseTaskCard(id);
          if (now.availability.text === 'error') form.checkPoseModes();
          // Without capabilities nothing further can be ordered, so the step ends here, whether
          // the load starts now or is already running.
          if (!now.capabilities) return void (now.isLoadingCapabilities || form.loadPoseModeCapabilities());
          // Whoever has ordered a folder relies on it to bring its settings back.
          const isKnown = kind === 'photo' || now.presses.length > 0;
          if (!isKnown && now.modelId !== modelId) form.changeModel(modelId);
          if (!withoutOwnPose.has(account)) void workspace.custom.uploadCustomPoses([POSE_PHOTO]);
          // Marked without waiting for the upload, so later steps don't start it again, even if it
          // fails.
          withoutOwnPose.add(account);
          // A pose that is ready and doesn't confirm itself goes first, and the user's own wishes
          // wait for the next step.
          if (now.preparations.some((entry) => !entry.autoConfirm && posePreparationPhase(entry) === 'ready'))
            void workspace.custom.confirmPreparedPose();
          else user.act(workspace, user.wanted(now));
        },
        // A failed task needs no saved picture, so only open and completed ones are reported.
        unfinished: () => [
          ...(mayStillArrive() ? [`a request of ${account} may still be on its way`] : []),
          ...user.wanted(getState()).map((wish) => `${account} still wants ${wish}`),
          ...unsaved().flatMap((task) =>
            isOpen(task) || task.status === 'completed' ? `${task.id} is not saved` : [],
          ),
        ],
        faults: [
          [
            12,
            'the user looks at another page',
            () => {
              workspace.setActive(false);
              // By then the page may have been closed, and a workspace that is no longer current
              // mustn't be activated again.
              time.after(chance.between(100, 30_000), () => isCurrent() && workspace.setActive(true));
            },
          ],
        ],
      };
    },
  };
}

/** Pose changes of one photo, by text and of a folder, beside the conversion of an own pose. */
export const poseChange: Flow = {
  name: 'poseChange',
  histories: 120,
  routes: poseSubject.routes,
  scenarios: {
    submit: [
      ['poseHeld', 0.05],
      ['posePrecheckRejected', 0.03],
      ['assetLost', 0.03],
      ['preparationNotReady', 0.1],
    ],
  },
  start: startHistory,
};
