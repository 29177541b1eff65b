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
import { reportPoses } from './reportPoses';
import { submitPoseDraft } from './submitPoseDraft';

const POLL_INTERVAL_MS = 5_000;

export type PoseWorkspace = ReturnType<typeof createPoseWorkspace>;

/**
 * The store of the pose-change page for one sign-in. It sends, polls and saves whichever page is shown; what an
 * earlier one has left open is in the journal.
 */
export function createPoseWorkspace(
  api: ApiClient,
  accountScope: string,
  scanFolder?: typeof scanPoseFolder,
) {
  const context = createPoseContext(api, accountScope);
  const { store, get, set } = context;
  const library = createPoseLibrary(context);
  const form = createPoseForm(context, library);
  const custom = createCustomPoses(context, library);
  const folder = createPoseFolder(context, form, scanFolder);
  const saving = createPoseSaving(context);
  const tracker = createPoseTracker(context, saving, folder);
  const history = createPoseHistory(context, tracker);
  let cancelPoll = () => {};

  function schedulePoll(): void {
    cancelPoll = surroundings.after(POLL_INTERVAL_MS, () => {
      if (!context.isCurrent()) return;
      schedulePoll();
      tracker.tick();
    });
  }

  function setActive(active: boolean): void {
    if (active === get().active) return;
    set({ active, dialog: null });
    if (!context.isCurrent() || !active) return;
    form.checkPoseModes();
    if (get().mode === 'image') void form.loadPoseModeCapabilities();
    library.loadPoseLibraryLists();
    void history.reload();
    tracker.tick();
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
      tracker.start();
      const stopReport = reportPoses(context);
      schedulePoll();
      return () => {
        setActive(false);
        cancelPoll();
        custom.abort();
        disconnect();
        stopPreviews();
        stopReport();
      };
    },

    setMode(mode: PoseChangeMode): void {
      if (mode === get().mode || get().busy) return;
      custom.abort();
      set({ mode, dialog: null });
      void form.loadPoseModeCapabilities();
      library.loadPoseLibraryLists();
    },

    /** `shown`: the form at the press, which may have waited for the price. */
    async submitPoseDraft(shown = get()): Promise<void> {
      if (await submitPoseDraft(context, tracker, folder, shown)) await history.reload();
    },
  };
}
