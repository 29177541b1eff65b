/*
 * Loads the lists of templates and of the account's own poses, runs the dialog in which poses are
 * picked, and holds the committed selection. The dialog edits its own copy of the selection, which
 * replaces the committed one only when it is closed with confirmation. One guard covers both list
 * loads, so a newer reload makes both older ones obsolete. Paging instead compares the cursor
 * before and after its call, and drops a page that no longer fits the list.
 */
import { surroundings } from '../../../base/surroundings';
import { mergeByKey } from '../../library/poseLibrary';
import {
  listStudioPoseTemplates,
  loadReadyPosePage,
  loadUploadedPosePage,
  type ReadyMannequinPose,
  type StudioPage,
} from '../library/studioListings';
import { poseErrorText } from '../submit/poseErrors';
import { MAX_POSE_SELECTION, poseSourceOfKey, receiptKey, templateKey } from '../submit/poseSources';
import type { PoseContext } from './createPoseContext';
import type { PoseLibraryDialogState, PoseState } from './PoseState';

export type PoseLibrary = ReturnType<typeof createPoseLibrary>;

/**
 * A key stands for either a template or a receipt, and only the matching list is searched.
 * Uploaded poses are not consulted.
 */
function isListed({ templates, readyPoses }: PoseState, key: string): boolean {
  const { templateId, conditionReceiptId } = poseSourceOfKey(key);
  return templateId
    ? templates.some((template) => template.templateId === templateId)
    : readyPoses.some(({ receiptId }) => receiptId === conditionReceiptId);
}

/** Why the dialog's selection can't be confirmed; empty when it can. */
export function poseSelectionBlocker(state: PoseState): string {
  const { selection = [], templatesError, isLoadingTemplates } = state.dialog ?? {};
  const templateKeys = selection.filter((key) => poseSourceOfKey(key).templateId);
  // Only templates can block. A selection of receipt keys alone, or no dialog at all, gives the
  // empty string even while the templates are loading.
  if (templateKeys.length === 0) return '';
  if (templatesError) return '姿势模板加载失败，请重试或移除模板后确认';
  if (isLoadingTemplates) return '姿势模板正在刷新，请稍候确认';
  return templateKeys.every((key) => isListed(state, key)) ? '' : '所选姿势已下线，请移除后重新选择';
}

/** The pose lists, the library dialog and the selection. Lists stay on screen while they reload. */
export function createPoseLibrary(context: PoseContext) {
  const { api, get, set, tryAgain } = context;
  const beginLoad = context.latestOnly();

  // Does nothing once the dialog is closed, so a load that ends late can't open it again.
  function patchDialog(patch: Partial<PoseLibraryDialogState>): void {
    const { dialog } = get();
    if (dialog) set({ dialog: { ...dialog, ...patch } });
  }

  /** The first page, and as many more as the chosen poses are on: an earlier order can bring back any of them. */
  async function loadReadyPoses(): Promise<StudioPage<ReadyMannequinPose>> {
    let { items, cursor } = await loadReadyPosePage(api);
    // Template keys are left out by their prefix. They never appear among the ready poses, so a
    // single one would make the loop below read every page.
    const isMissing = (key: string) =>
      !key.startsWith(templateKey('')) && !items.some(({ receiptId }) => receiptKey(receiptId) === key);
    // The selection is read again before each page. If a chosen receipt is on the third page,
    // three pages are read; if it is on none, reading ends when the cursor runs out.
    while (cursor && get().selection.some(isMissing)) {
      const next = await loadReadyPosePage(api, cursor);
      items = [...items, ...next.items];
      cursor = next.cursor;
    }
    return { items, cursor };
  }

  const withReady = (known: readonly ReadyMannequinPose[], page: StudioPage<ReadyMannequinPose>) => ({
    readyPoses: mergeByKey(known, page.items, ({ receiptId }) => receiptId),
    readyCursor: page.cursor,
  });

  async function loadTemplates(isLatest: () => boolean): Promise<void> {
    try {
      const templates = await listStudioPoseTemplates(api, isLatest);
      if (!isLatest()) return;
      // The templates go in before the loading flag is cleared, so the blocker never judges a
      // finished load by the old list.
      set({ templates });
      patchDialog({ isLoadingTemplates: false, templatesError: '' });
    } catch (error) {
      if (!isLatest()) return;
      patchDialog({ isLoadingTemplates: false, templatesError: poseErrorText(error) });
      // Keeps the same guard, so a newer reload ends these retries. The templates already in the
      // state are untouched by a failure.
      tryAgain(isLatest, () => loadTemplates(isLatest));
    }
  }

  async function loadOwnPoses(isLatest: () => boolean): Promise<void> {
    // Remembered to tell later additions apart by object identity. With a and b before, c added
    // during the load and b and d returned, c is kept and merged with b and d, while a disappears.
    const before = get().readyPoses;
    try {
      // Both lists succeed or fail together: one failed call leaves the two of them as they were.
      const [ready, uploaded] = await Promise.all([loadReadyPoses(), loadUploadedPosePage(api)]);
      if (!isLatest()) return;
      // Those that were confirmed meanwhile.
      const kept = get().readyPoses.filter((pose) => !before.includes(pose));
      set({ ...withReady(kept, ready), uploadedPoses: uploaded.items, uploadedCursor: uploaded.cursor });
      patchDialog({ isLoadingUploads: false, uploadsError: '' });
    } catch (error) {
      if (!isLatest()) return;
      patchDialog({ isLoadingUploads: false, uploadsError: poseErrorText(error) });
      tryAgain(isLatest, () => loadOwnPoses(isLatest));
    }
  }

  function loadPoseLibraryLists(): void {
    // Begins before the mode is checked, so calling this in text mode still makes the loads under
    // way obsolete.
    const isLatest = beginLoad();
    if (get().mode === 'text') return;
    void loadTemplates(isLatest);
    void loadOwnPoses(isLatest);
  }

  function commitPoseSelection(selection: readonly string[]): void {
    // Uploads with a receipt stay only while they are selected. Those without one stay regardless,
    // as no receipt key can name them yet.
    const localUploads = get().localUploads.filter(
      ({ receiptId }) => !receiptId || selection.includes(receiptKey(receiptId)),
    );
    set({ selection, localUploads });
    // Comes after the selection is stored, because the reload reads it to decide how many pages to
    // fetch. Without a cursor there are no further pages in which a missing pose could be found.
    if (get().readyCursor && !selection.every((key) => isListed(get(), key))) loadPoseLibraryLists();
  }

  return {
    loadPoseLibraryLists,
    commitPoseSelection,
    patchDialog,

    openPoseLibrary(): void {
      const { active, mode, selection, busy } = get();
      if (!context.isCurrent() || !active || mode === 'text' || busy) return;
      const loading = {
        isLoadingTemplates: true,
        isLoadingUploads: true,
        templatesError: '',
        uploadsError: '',
      };
      const openedAt = surroundings.now();
      set({ dialog: { openedAt, selection: mode === 'image' ? selection : [], ...loading } });
      // The dialog has to be in the state by now, since the loads report their progress into it.
      loadPoseLibraryLists();
    },

    /** False when the selection is full. A key that is no longer listed can still be removed. */
    togglePoseSelection(key: string): boolean {
      const { dialog, busy, mode } = get();
      // True also covers calls that change nothing, such as one outside image mode; only a full
      // selection gives false.
      if (!dialog || busy || mode !== 'image') return true;
      const { selection } = dialog;
      if (selection.includes(key)) patchDialog({ selection: selection.filter((other) => other !== key) });
      else if (selection.length >= MAX_POSE_SELECTION) return false;
      else if (isListed(get(), key)) patchDialog({ selection: [...selection, key] });
      return true;
    },

    closePoseLibrary(confirm: boolean): void {
      const { dialog, busy, deletingAssetId } = get();
      // A deletion under way holds the dialog open either way, whereas being busy or blocked only
      // prevents confirming, so cancelling still works.
      if (!dialog || deletingAssetId || (confirm && (busy || poseSelectionBlocker(get())))) return;
      if (confirm) commitPoseSelection(dialog.selection);
      set({ dialog: null });
    },

    loadMoreUploadedPoses: () =>
      context.loadMore(async () => {
        const cursor = get().uploadedCursor;
        const page = await loadUploadedPosePage(api, cursor);
        // The list may have been read again meanwhile.
        if (get().uploadedCursor !== cursor) return;
        const uploadedPoses = mergeByKey(get().uploadedPoses, page.items, (asset) => asset.referenceAssetId);
        set({ uploadedPoses, uploadedCursor: page.cursor });
      }),

    loadMoreReadyPoses: () =>
      context.loadMore(async () => {
        const cursor = get().readyCursor;
        const page = await loadReadyPosePage(api, cursor);
        // Merges into the list as it is after the call, which keeps poses added while the page was
        // loading.
        if (get().readyCursor === cursor) set(withReady(get().readyPoses, page));
      }),
  };
}
