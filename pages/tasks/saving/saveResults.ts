import type { SavedImageResult, SaveGeneratedImagesRequest } from '../../../contracts/bridge/resultChannels';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { Message } from '../../../contracts/errors/Message';
import { safeFilePart } from '../../../contracts/values/safeFilePart';
import { twoDigits } from '../../../contracts/values/twoDigits';
import { retryBrokenPictures } from '../../ui/pictureRetries';
import type { GenerationTask } from '../records/GenerationTask';
import { batchLineFiles } from './batchLineFiles';

/** Pictures ready to show and save, with an optional processing notice. */
export type PreparedImages = string[] & { processingNotice?: string };

export interface SaveRequest extends Omit<SaveGeneratedImagesRequest, 'images' | 'resultKeys'> {
  images: PreparedImages;
  /** Where an earlier try has saved some of them, one entry an image: only the others are handed over. */
  savedPaths?: readonly string[];
  /** The request's id: files that an interrupted save has written are not written again, unless `saveAgain`. */
  onceFor?: string;
}

export interface SaveOutcome {
  /** One entry an image; empty for one that isn't saved. */
  savedPaths: string[];
  failures: string[];
  savedCount: number;
  expectedCount: number;
  complete: boolean;
  /** Empty when complete. */
  failureMessage: string;
  /** The host's result for each image passed to it. */
  results: SavedImageResult[];
}

export interface ShownSaveOutcome extends SaveOutcome {
  processingNotice?: string;
  /** One an image: the saved file, else the image as it was given. */
  previewImages: string[];
  /** The service doesn't give some of them, or their tiles are gone. Undefined when it could not be reached. */
  isSourceLost: boolean | undefined;
}

const partialSaveMessage = (saved: number, expected: number): string =>
  `本地保存部分失败：已保存 ${saved}/${expected}`;

function outcomeOf(savedPaths: string[], results: SavedImageResult[]): SaveOutcome {
  const failures = results.flatMap(({ error }) => error || []);
  const [savedCount, expectedCount] = [savedPaths.filter(Boolean).length, savedPaths.length];
  const complete = savedCount === expectedCount && failures.length === 0;
  const failureMessage = complete ? '' : failures[0] || partialSaveMessage(savedCount, expectedCount);
  return { savedPaths, failures, savedCount, expectedCount, complete, failureMessage, results };
}

async function handToHost({
  images,
  savedPaths = [],
  onceFor,
  ...target
}: SaveRequest): Promise<SaveOutcome> {
  const missing = [...images.keys()].filter((index) => !savedPaths[index]);
  const ofMissing = <Value>(values: readonly Value[]) => values.filter((_, index) => !savedPaths[index]);
  const paths = images.map((_, index) => savedPaths[index] || '');
  if (missing.length === 0) return outcomeOf(paths, []);
  if (!globalThis.orvanta) throw new UserRefusal('本地保存模块不可用，请重启软件后重试');
  const { imageNumbers, imageBaseNames } = target;
  const reply = await orvanta.saveGeneratedImages({
    ...target,
    images: ofMissing(images),
    ...(onceFor && { resultKeys: missing.map((index) => `${onceFor} ${index + 1}/${images.length}`) }),
    ...(imageNumbers && { imageNumbers: ofMissing(imageNumbers) }),
    ...(imageBaseNames && { imageBaseNames: ofMissing(imageBaseNames) }),
  });
  // The host counts what it was handed; users count their pictures.
  const results = reply.results.map((result) => {
    const index = missing[result.index] ?? result.index;
    return { ...result, index, error: result.error.replace(/^第 \d+ 个/, `第 ${index + 1} 个`) };
  });
  for (const { index, path } of results) paths[index] = path;
  retryBrokenPictures();
  const outcome = outcomeOf(paths, results);
  if (outcome.savedCount > 0) return outcome;
  return { ...outcome, failureMessage: failureMessage(outcome.failureMessage).text };
}

/**
 * Saves pictures into a folder. Throws when not one of them could be saved.
 * @public
 */
export async function saveResultImages(request: SaveRequest): Promise<SaveOutcome> {
  const outcome = await handToHost(request);
  if (outcome.savedCount === 0 && outcome.expectedCount > 0) {
    throw new UserRefusal(outcome.failureMessage);
  }
  return outcome;
}

/** Addresses under which saved files are shown, one a path; none when the host gives none. */
export async function localPreviewUrls(paths: readonly string[]): Promise<string[]> {
  const saved = paths.filter(Boolean);
  if (!globalThis.orvanta) return [];
  const addresses = saved.length > 0 ? await orvanta.fileUrls(saved) : [];
  return paths.map((path) => (path && addresses[saved.indexOf(path)]) || '');
}

/** The outcome of a save that could not begin. */
export function failedSave(
  images: readonly string[],
  savedPaths: readonly string[] | undefined,
  error: unknown,
): ShownSaveOutcome {
  const { text } = failureMessage(error);
  const paths = images.map((_, index) => savedPaths?.[index] || '');
  const outcome = { ...outcomeOf(paths, []), complete: false, failures: [text], failureMessage: text };
  return { ...outcome, previewImages: [...images], isSourceLost: false };
}

/** False also when that can't be told. */
export async function fileExists(file: string): Promise<boolean> {
  try {
    return await orvanta.localPreviewExists(file);
  } catch {
    return false;
  }
}

function isSourceLost({ stage, errorCode = '' }: SavedImageResult): boolean | undefined {
  if (errorCode === 'unreachable' || errorCode === 'download_timeout') return undefined;
  // The system's codes are in capitals: a download also fails when the disk is full.
  return stage === 'read' || (stage === 'download' && !/^[A-Z]/.test(errorCode));
}

/** Saves pictures and returns their previews. Never throws: failures are in the outcome. */
export async function saveResultsForPreview(request: SaveRequest): Promise<ShownSaveOutcome> {
  const { images, savedPaths } = request;
  const outcome = await handToHost(request).catch((error) => failedSave(images, savedPaths, error));
  // A file that can't be shown is saved all the same.
  const previews = await localPreviewUrls(outcome.savedPaths).catch(() => []);
  const losses = outcome.results.map(isSourceLost);
  return {
    ...outcome,
    processingNotice: images.processingNotice,
    previewImages: images.map((image, index) => previews[index] || image),
    isSourceLost: losses.includes(true) || (losses.includes(undefined) ? undefined : false),
  };
}

/** Beside a button that saves pictures once more, and after the press. */
export const SAVE_AGAIN_HINT = '已自动保存，点击会再存一份';
export const SAVED_AGAIN = '已再存一份';

export function saveOutcomeMessage(
  outcome: SaveOutcome & { processingNotice?: string },
  unit = '个结果',
): string {
  const { complete, savedCount, expectedCount, failures, processingNotice } = outcome;
  const cause = failureMessage(failures[0]);
  // Without room for them, another try fails too.
  const partial =
    partialSaveMessage(savedCount, expectedCount) + (cause.reason === 'storage' ? `；${cause.text}` : '');
  const unsaved = savedCount > 0 ? partial : outcome.failureMessage;
  const message = complete ? `已自动保存 ${savedCount} ${unit}` : unsaved;
  return processingNotice ? `${message}；${processingNotice}` : message;
}

/** Whether the files could be saved in another folder: theirs is full, or on a drive that was removed. */
export const needsOtherFolder = ({ text, tone }: Message): boolean =>
  tone === 'error' && failureMessage(text).reason === 'storage';

/** The details that let a retry, even after a restart, save only the missing files. */
export const savedPathDetails = (outputDir: string, { savedPaths }: SaveOutcome) => ({
  保存目录: outputDir,
  已保存路径: savedPaths.join('\n'),
});

/** The paths noted for this folder, one an image; none when they are of another folder or other images. */
export function recordedSavedPaths(task: GenerationTask, outputDir: string, count: number): string[] {
  const { 保存目录: folder, 已保存路径: noted = '' } = task.details ?? {};
  const paths = noted.split('\n');
  return folder === outputDir && paths.length === count ? paths : [];
}

type ImageNaming = Pick<SaveRequest, 'subDirs' | 'imageNumbers' | 'imageBaseNames'>;

/** The pictures of one set share a folder and carry their numbers within the set, however many come at a time. */
export function ecommerceSetSaveNaming(task: GenerationTask, count: number): ImageNaming {
  const { id, page, details, generationBatchId: batchId = id, generationResultIndexes: indexes } = task;
  if (page !== 'ecommerce_set_designer') return {};
  const ownNumber = Number(/^(\d+)\//.exec(details?.结果序号 ?? '')?.[1]);
  const isNumbered = count === 1 && batchId !== id && ownNumber > 0;
  return {
    subDirs: [`${details?.商品 ? `${safeFilePart(details.商品)}_` : ''}商品套图_${safeFilePart(batchId)}`],
    imageNumbers: Array.from({ length: count }, (_, place) =>
      isNumbered ? ownNumber : (indexes?.[place] ?? place) + 1,
    ),
  };
}

/** File naming options beyond the base name. The page's stored choice takes priority. */
export function resultFileNaming(task: GenerationTask, count: number): ImageNaming {
  const { subDirs, imageBaseNames = garmentFileNames(task, count) } = batchLineFiles(task) ?? {};
  return { ...ecommerceSetSaveNaming(task, count), ...(subDirs && { subDirs }), imageBaseNames };
}

const MAX_GARMENT_NAME = 70;

/** Outfits and pose pictures are named after their garment; nothing for other tasks. */
export function garmentFileNames(
  { page, details = {} }: GenerationTask,
  count: number,
): string[] | undefined {
  const isOutfit = page === 'outfit_batch';
  const garmentName = (isOutfit ? details.outfitGarmentName : details.poseGarmentName) ?? '';
  const number = isOutfit ? details.outfitGarmentOutputNumber : details.poseGarmentOutputNumber;
  if ((!isOutfit && page !== 'pose_generation') || !garmentName.trim()) return undefined;
  const fileName = garmentName.replace(/^.*[\\/]/s, '').replace(/\.[^.]*$/, '');
  // Never splits a surrogate pair.
  const garment = fileName
    .trim()
    .slice(0, MAX_GARMENT_NAME)
    .replace(/[\uD800-\uDBFF]$/, '');
  const first = Math.max(1, Math.trunc(Number(number)) || 1);
  return Array.from({ length: count }, (_, place) => `${garment || '服装'}_${twoDigits(first + place)}`);
}
