import { UserRefusal } from '../../contracts/errors/customerMessage';
import { isTaskDone, isTaskFailed } from '../../contracts/errors/taskStatusWords';
import { legacySliceSpec } from '../../contracts/legacy/collageRequests';
import { numberField } from '../../contracts/legacy/requestFields';
import { clientBusinessMode } from '../../contracts/values/businessMode';
import { makeDirectOutputSpec, type SliceGrid, type SliceSpec } from '../../contracts/values/collage';
import { recordText } from '../../contracts/values/fieldText';
import { aspectRatioFromOutputSize } from '../../contracts/values/pixelSizes';
import { asPlainObject } from '../../contracts/values/records';
import { taskAccountScope } from '../api/accountScope';
import { makeScopeGuard } from '../api/makeScopeGuard';
import { initialOutputDir } from '../api/outputFolders';
import { resultUrlsFromResponse, taskStatusFromResponse } from '../api/taskReply';
import { cutCollage } from './cutCollage';
import type { GenerationTask } from './GenerationTask';
import { patchGenerationTask } from './generationTaskStore';
import { isStoredProductGptFastTask } from './isStoredProductGptFastTask';
import { restoredTaskChanges, unrestoredTaskChanges } from './restoredTaskChanges';
import { cacheResultImages } from './resultImageCache';
import { isResultSavePaused, saveResultOnce } from './saveResultOnce';
import {
  ecommerceSetSaveNaming,
  notedSavedPaths,
  type PreparedImages,
  poseGarmentFileNames,
  saveResultsForPreview,
} from './saveResults';

/** The pictures of a finished task: as they came, or cut from the collage that they came in. */
export async function slicedImagesFromResult(reply: unknown, spec: SliceSpec): Promise<PreparedImages> {
  const addresses = resultUrlsFromResponse(reply);
  const [collage] = addresses;
  if (!collage) return [];
  return spec.singleOutput
    ? addresses.slice(0, spec.displayOutputCount || undefined)
    : cutCollage(collage, spec);
}

/** How the collage is cut that a stored request asked for; nothing when it names no grid. */
function storedCollageSpec({ regenerateRequest }: GenerationTask): SliceSpec | null {
  const body = asPlainObject(regenerateRequest?.payload);
  const params = asPlainObject(body.params);
  const [rows, cols] = [numberField(params, 'slice_rows'), numberField(params, 'slice_cols')];
  if (rows * cols < 2) return null;
  const usual = legacySliceSpec(recordText(body, ['workspace'], 'product'));
  const ratio = recordText(params, ['tile_ratio', 'tile_aspect_ratio']) || recordText(body, ['aspect_ratio']);
  return {
    ...usual,
    rows,
    cols,
    displayOutputCount: numberField(params, 'display_output_count') || rows * cols,
    tileRatio: ratio || usual.tileRatio,
    singleOutput: false,
  };
}

/**
 * Cuts the collage of a finished request by the grid that was stored with it. The caller names the grids that its
 * page asks for, and what to say when it is another, or when tiles are missing.
 */
export async function sliceMotherImage(
  task: GenerationTask,
  reply: unknown,
  expected: { grids: readonly SliceGrid[]; otherGrid: string; missingTiles: string },
): Promise<PreparedImages> {
  const spec = storedCollageSpec(task);
  const isExpected = expected.grids.some(({ rows, cols }) => rows === spec?.rows && cols === spec.cols);
  if (!spec || !isExpected || spec.displayOutputCount !== spec.rows * spec.cols) {
    throw new UserRefusal(expected.otherGrid);
  }
  const images = await slicedImagesFromResult(reply, spec);
  if (images.length !== spec.displayOutputCount) throw new UserRefusal(expected.missingTiles);
  return images;
}

/** The page whose kind of result a record has: lines of a batch are called after what they make. */
function resultPage({ page = 'product', workspace }: GenerationTask): string {
  if (page !== 'batch') return page === 'product_main_ai' ? 'product' : page;
  if (workspace.includes('详情')) return 'detail';
  return /白底|视频|单图|买家秀|SKU|多图/.test(workspace) ? page : 'product';
}

/** How the results of a stored task become its pictures. */
export function sliceSpecForStoredTask(task: GenerationTask, reply?: unknown): SliceSpec {
  const count = Math.max(1, Number(task.outputCount) || 1);
  if (isStoredProductGptFastTask(task, reply)) {
    const ratio = aspectRatioFromOutputSize(task.targetOutputSize ?? '') || '1:1';
    return makeDirectOutputSpec({ count, ratio, baseName: 'product_fast_result' });
  }
  const page = resultPage(task);
  const isCollagePage = page === 'product' || page === 'detail';
  return (
    storedCollageSpec(task) ??
    (isCollagePage
      ? legacySliceSpec(page)
      : makeDirectOutputSpec({ count, ratio: '1:1', baseName: `${page}_result` }))
  );
}

async function storedTaskImages(task: GenerationTask, reply: unknown): Promise<PreparedImages> {
  const { page, resultIndex } = task;
  const addresses = resultUrlsFromResponse(reply);
  if (page === 'video') return addresses;
  if (page === 'multi_image' && resultIndex !== undefined) {
    return addresses.slice(resultIndex, resultIndex + 1);
  }
  return slicedImagesFromResult(reply, sliceSpecForStoredTask(task, reply));
}

/**
 * Saves the results of a task that ended while nobody waited for it, and notes them in its record. True when all
 * are saved. Tried again by itself, it saves only what is missing, and the record keeps its words until that helps.
 */
export async function restoreCompletedStoredTask(
  task: GenerationTask,
  reply: unknown,
  options: {
    /** For a record that names no folder. */
    outputDir?: string;
    /** Asked just before saving. */
    isStillWanted?: () => boolean;
    /** The user asks: now, and for all of them. */
    byUser?: boolean;
  } = {},
): Promise<boolean> {
  const owner = taskAccountScope(task);
  const isCurrent = makeScopeGuard(owner);
  if (!isCurrent()) return false;
  const status = taskStatusFromResponse(reply, '');
  if (status && !isTaskDone(status) && !isTaskFailed(status)) {
    throw new UserRefusal('服务端任务尚未结束，请稍后刷新历史记录');
  }
  const { id, taskId, resultIndex, page = 'product' } = task;
  const { byUser = false, isStillWanted = () => true } = options;
  const businessMode = clientBusinessMode(task.businessMode);
  const outputDir = task.outputDir || options.outputDir || initialOutputDir(page, businessMode);
  const saveKey = JSON.stringify([owner, businessMode, page, id, taskId, outputDir]);
  if (!byUser && isResultSavePaused(saveKey)) return false;

  const images = await storedTaskImages(task, reply);
  if (!isCurrent()) return false;
  if (images.length === 0) patchGenerationTask(id, unrestoredTaskChanges(task, reply));
  if (images.length === 0 || !isStillWanted()) return false;
  const request = {
    images,
    outputDir,
    baseName: page === 'video' ? 'Orvanta-视频' : `${businessMode}_${page}_recovered`,
    ...ecommerceSetSaveNaming(task, images.length),
    imageBaseNames: poseGarmentFileNames(task, images.length),
  };
  const noted = notedSavedPaths(task, outputDir, images.length);
  const outcome = await saveResultOnce(
    saveKey,
    (savedPaths) => saveResultsForPreview({ ...request, savedPaths }),
    { savedPaths: noted, byUser },
  );
  if (!isCurrent()) return false;
  cacheResultImages(id, outcome.previewImages, owner);
  if (taskId && resultIndex === undefined) cacheResultImages(taskId, outcome.previewImages, owner);
  const isNews = byUser || outcome.complete || outcome.savedCount > noted.filter(Boolean).length;
  if (isNews || !/^保存.*失败$/.test(task.status ?? '')) {
    patchGenerationTask(id, restoredTaskChanges(task, reply, outputDir, outcome));
  }
  return outcome.complete;
}
