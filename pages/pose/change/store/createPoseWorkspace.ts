import type { PoseChangeMode } from '../../../../contracts/pose/PoseTask';
import type { ApiClient } from '../../../api/ApiClient';
import { surroundings } from '../../../base/surroundings';
import type { scanPoseFolder } from '../submit/scanPoseFolder';
import { createCustomPoses } from './createCustomPoses';
import { createPoseContext } from './createPoseContext';
import { createPoseFolder } from './createPoseFolder';
import { createPoseForm } from './createPoseForm';
import { createPoseHistory } from './createPoseHistory';
import { createPoseLibrary } from './createPoseLibrary';
import { createPoseSaving } from './createPoseSaving';
import { createPoseTracker } from './createPoseTracker';
import { deleteUploadedPose, mayDeleteUploadedPose } from './deleteUploadedPose';
import { followPrivatePreviews } from './followPrivatePreviews';
import { submitPoseDraft } from './submitPoseDraft';

const POLL_INTERVAL_MS = 5_000;

export type PoseWorkspace = ReturnType<typeof createPoseWorkspace>;

/**
 * The store of the pose-change page for one sign-in. It loads, polls and sends only while its page is the one
 * shown; each activation brings back from the journal whatever was left open.
 */
export function createPoseWorkspace(
  api: ApiClient,
  accountScope: string,
  scanFolder?: typeof scanPoseFolder,
) {
  const context = createPoseContext(api, accountScope);
  const { store, get, set } = context;
  const form = createPoseForm(context);
  const library = createPoseLibrary(context);
  const custom = createCustomPoses(context, library);
  const folder = createPoseFolder(context, scanFolder);
  const saving = createPoseSaving(context);
  const tracker = createPoseTracker(context, saving, folder);
  const history = createPoseHistory(context, tracker);
  let cancelPoll = () => {};

  function schedulePoll(): void {
    cancelPoll = surroundings.after(POLL_INTERVAL_MS, () => {
      if (!context.isActive()) return;
      schedulePoll();
      tracker.tick();
    });
  }

  function setActive(active: boolean): void {
    if (active === get().active) return;
    cancelPoll();
    set({ active, dialog: null });
    if (!context.isActive()) return;
    form.checkPoseModes();
    if (get().mode === 'image') void form.loadPoseModeCapabilities();
    library.loadPoseLibraryLists();
    void history.reload();
    void tracker.restore();
    schedulePoll();
  }

  return {
    api,
    getState: store.getState,
    subscribe: store.subscribe,
    form,
    library,
    custom,
    folder,
    saving,
    history,
    setActive,
    setOutputDir: (outputDir: string) => set({ outputDir }),
    mayDeleteUploadedPose: (assetId: string) => mayDeleteUploadedPose(context, assetId),
    deleteUploadedPose: (assetId: string) => deleteUploadedPose(context, library, assetId),

    /** For as long as the page is mounted; returns the unmount. */
    mount(): () => void {
      if (!context.isCurrent()) return () => {};
      const disconnect = custom.connect();
      const stopPreviews = followPrivatePreviews(context);
      return () => {
        setActive(false);
        custom.abort();
        disconnect();
        stopPreviews();
      };
    },

    setMode(mode: PoseChangeMode): void {
      if (mode === get().mode || get().busy) return;
      custom.abort();
      context.changeDraft({ mode, dialog: null, selection: [] });
      void form.loadPoseModeCapabilities();
      library.loadPoseLibraryLists();
    },

    async submitPoseDraft(): Promise<void> {
      if (!(await submitPoseDraft(context, tracker, folder)) || !context.isActive()) return;
      tracker.prune();
      await history.reload();
    },
  };
}
