import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { workspaceLabel } from '../../../contracts/values/workspaces';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { saveCardResults } from '../../tasks/cards/saveCardResults';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  patchGenerationTask,
  patchGenerationTaskAfterSave,
  storedTask,
} from '../../tasks/records/generationTaskStore';
import { isPartlyMade, isSetSaveAt, SET_SAVE } from '../../tasks/records/requestStage';
import { claimTaskSave } from '../../tasks/records/taskClaims';
import {
  ecommerceSetSaveNaming,
  fileExists,
  savedPathDetails,
  saveResultsForPreview,
} from '../../tasks/saving/saveResults';
import { saveOnce } from '../../tasks/saving/saveTaskResults';
import type { SetDesigner } from '../state/SetDesigner';
import {
  hasSaveFailed,
  imagesToSave,
  originalOf,
  SET_PAGE,
  SET_SAVED_MESSAGE,
  SET_UNSAVED_MESSAGE,
  setMembers,
} from './setRecords';
import type { ShownSetImage } from './setRecordView';
import { shownRequests } from './summariseSet';

/** Images that their own folder didn't take go into the one that the page shows. */
const folderFor = ({ state }: SetDesigner, record: GenerationTask): string =>
  (hasSaveFailed(record) && state.outputDir) || record.outputDir || state.outputDir;

/**
 * Saves a record that holds a whole set, once unless forced. The images of children are saved by the route that sent
 * them. False when a file could not be written.
 */
export async function autoSaveSetRecord(
  designer: SetDesigner,
  id: string,
  images: string[],
  force = false,
): Promise<boolean> {
  const record = designer.isSignedIn ? storedTask(id) : undefined;
  if (!record || images.length === 0 || (record.details?.自动保存 && !force)) return true;
  const release = claimTaskSave(designer.scope.accountScope, record);
  if (!release) return true;
  const outputDir = folderFor(designer, record);
  patchGenerationTask(id, { outputDir, details: { ...record.details, ...SET_SAVE.saving } });
  const baseName = `ecommerce_set_${id.replace(/[^\w-]/g, '_')}`;
  const outcome = await saveOnce(record, images, { outputDir, baseName, byUser: force }).finally(release);
  const { complete, previewImages } = outcome;
  const patch = (changes: Partial<GenerationTask>) =>
    patchGenerationTaskAfterSave(id, record.ownerKey ?? '', designer.scope, changes);
  if (!complete && isSetSaveAt(record, 'saved')) {
    // A copy that fails doesn't undo the first save.
    patch({ outputDir: record.outputDir, details: record.details });
    return false;
  }
  const savedStatus = isPartlyMade(record) ? '部分成功' : '已完成';
  patch({
    status: complete ? savedStatus : '保存失败',
    message: complete ? SET_SAVED_MESSAGE : SET_UNSAVED_MESSAGE,
    generationOriginalResultImages: images,
    resultImages: complete ? previewImages : images,
    details: {
      ...record.details,
      ...savedPathDetails(outputDir, outcome),
      ...SET_SAVE[complete ? 'saved' : 'unsaved'],
    },
  });
  return complete;
}

/** Says why a file could not be written; empty when all are. */
async function resave(designer: SetDesigner, task: GenerationTask): Promise<string> {
  const images = imagesToSave(task);
  // Through the cards' save, so that recovery and journal learn of the files and don't save them again.
  const isOwnRequest = task.regenerateRequest && !task.details?.自动保存 && !task.details?.replaySourceTaskId;
  if (!isOwnRequest) {
    return (await autoSaveSetRecord(designer, task.id, images, true)) ? '' : SET_UNSAVED_MESSAGE;
  }
  const { text, tone } = await saveCardResults({
    task: { ...task, outputDir: folderFor(designer, task) },
    images,
    target: 'own folder',
    isPartial: false,
  });
  return tone === 'error' ? text : '';
}

/** Saves the shown set again: only the images whose save failed, if there are any. */
export async function resaveSetRecords(designer: SetDesigner): Promise<void> {
  const { records, currentSetId, isResaving } = designer.state;
  const parent = records.find(({ id }) => id === currentSetId);
  if (!parent || isResaving) return;
  const requests = shownRequests(parent, setMembers(parent.id, records));
  const made = requests.filter((record) => imagesToSave(record).length > 0);
  const unsaved = made.filter(hasSaveFailed);
  // Images whose requests have left the task list are known only to the parent.
  const whole = made.length < imagesToSave(parent).length ? [parent] : made;
  const chosen = unsaved.length > 0 ? unsaved : whole;
  const isCurrent = makeScopeGuard(designer.scope.accountScope);
  designer.set({ isResaving: true, saveNotice: null });
  let failure = '';
  for (const record of chosen) if (isCurrent()) failure = (await resave(designer, record)) || failure;
  designer.set({
    isResaving: false,
    saveNotice: { setId: parent.id, text: failure || SET_SAVED_MESSAGE, tone: failure ? 'error' : 'success' },
  });
}

/**
 * Saves images that the user picks on the screen into the page's folder, each under its number. The service still has
 * those whose file was moved or deleted.
 */
export async function saveShownSetImages(
  designer: SetDesigner,
  images: readonly ShownSetImage[],
): Promise<void> {
  const { isSaving, currentSetId: setId, records, outputDir } = designer.state;
  if (images.length === 0 || isSaving || !designer.isSignedIn) return;
  const unstored = { id: setId || 'manual', page: SET_PAGE, businessMode: designer.businessMode } as const;
  const record: GenerationTask = records.find(({ id }) => id === setId) ?? {
    ...unstored,
    workspace: workspaceLabel(''),
  };
  designer.set({ isSaving: true, saveNotice: { setId, text: '保存中…', tone: 'working' } });
  const available = images.map(async ({ url }) =>
    isLocalPreviewAsset(url) && !(await fileExists(url)) ? originalOf(url) : url,
  );
  const { complete, savedCount, failureMessage } = await saveResultsForPreview({
    images: await Promise.all(available),
    outputDir,
    baseName: 'ecommerce_set',
    subDirs: record.resultFiles?.subDirs ?? ecommerceSetSaveNaming(record, images.length).subDirs,
    imageNumbers: images.map(({ number }) => number),
  });
  const text = complete
    ? `已保存 ${savedCount} 张图片到保存路径`
    : `${failureMessage || '保存失败，请检查保存路径'}；预览已保留，可再次保存`;
  designer.set({ isSaving: false, saveNotice: { setId, text, tone: complete ? 'success' : 'error' } });
}

/** Saves a set of the retired generation-v2 route again, through the runner that journals it. */
export function saveWholeSetV2(designer: SetDesigner): Promise<void> {
  const { records, currentSetId } = designer.state;
  const record = records.find(({ id }) => id === currentSetId);
  if (record) designer.wholeSet.selectTask(record);
  return designer.wholeSet.saveSelected(designer.state.outputDir);
}
