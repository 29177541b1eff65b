import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { findPoseTerminalReceipt } from '../pose-receipts/poseTerminalReceipts';
import { byAge } from '../records/byAge';
import { type GenerationTask, isSplitSummary } from '../records/GenerationTask';
import { loadGenerationTasks } from '../records/generationTaskStore';
import { cachedResultImagesForTask } from '../records/resultImageCache';
import { fileExists, type PreparedImages } from './saveResults';
import { sliceSpecForStoredTask, storedTaskImages } from './sliceResults';

/** The requests that a summary stands for, in the order of its pictures; none for other records. */
const partsOf = (task: GenerationTask): GenerationTask[] =>
  isSplitSummary(task)
    ? loadGenerationTasks()
        .filter(({ details }) => details?.parentRequestId === task.id && !details.replaySourceTaskId)
        .sort(byAge)
    : [];

/** A record's pictures, as they are shown: its files, else the service's. A summary has them once all have ended. */
export function picturesOf(task: GenerationTask): string[] {
  const { progress, resultImages: own = [], generationOriginalResultImages: originals = [] } = task;
  const parts = partsOf(task);
  if (parts.length > 0) return progress === 100 ? parts.flatMap(picturesOf) : [];
  // A pose's receipt knows what became of its picture.
  if (findPoseTerminalReceipt(task)) return own;
  const cached = cachedResultImagesForTask(task);
  const shown = own.length > cached.length ? own : cached;
  return (shown.length > 0 ? shown : originals).filter(Boolean);
}

const originalsOf = (task: GenerationTask): string[] => {
  const parts = partsOf(task);
  return parts.length > 0 ? parts.flatMap(originalsOf) : (task.generationOriginalResultImages ?? []);
};

/** Cuts a collage that is still whole, because its request ended before it was cut. */
export async function cutWhole(task: GenerationTask, images: PreparedImages): Promise<PreparedImages> {
  const isOriginal = images.length === 1 && images[0] === task.generationOriginalResultImages?.[0];
  if (!isOriginal || sliceSpecForStoredTask(task).singleOutput) return images;
  return storedTaskImages(task, { data: { result_urls: images } });
}

/**
 * The pictures, with those replaced by the service's whose file the user has moved or deleted. A collage is cut again.
 * Those that are saved already aren't needed.
 */
export async function availablePictures(
  task: GenerationTask,
  images: PreparedImages,
  savedPaths: readonly string[],
): Promise<PreparedImages> {
  const areThere = await Promise.all(
    images.map((image, place) => savedPaths[place] || !isLocalPreviewAsset(image) || fileExists(image)),
  );
  const originals = areThere.every(Boolean) ? [] : originalsOf(task);
  if (originals.length === 0) return images;
  const again =
    originals.length === images.length
      ? originals
      : await storedTaskImages(task, { data: { result_urls: originals } });
  const found = images.map((image, place) => (areThere[place] ? image : (again[place] ?? image)));
  return Object.assign(found, { processingNotice: images.processingNotice });
}
