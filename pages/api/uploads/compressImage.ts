import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import { canvasToBlob, whiteSurface, withImageOf } from '../browserImages';

/** Longest edge in pixels and quality, from the best picture to the smallest. */
const STEPS = [
  [2400, 0.9],
  [2200, 0.86],
  [2000, 0.82],
  [1800, 0.78],
  [1600, 0.74],
  [1400, 0.7],
] as const;

async function drawn(image: HTMLImageElement, longestEdge: number, quality: number): Promise<Blob | null> {
  const { naturalWidth: width, naturalHeight: height } = image;
  if (!width || !height) return null;
  const scale = Math.min(1, longestEdge / Math.max(width, height));
  const scaled = (edge: number) => Math.max(1, Math.round(edge * scale));
  const surface = whiteSurface(scaled(width), scaled(height));
  surface?.drawImage(image, 0, 0, scaled(width), scaled(height));
  return surface && canvasToBlob(surface.canvas, 'image/jpeg', quality);
}

async function smallestNeeded(image: HTMLImageElement, limit: number): Promise<Blob | null> {
  let smaller: Blob | null = null;
  for (const [longestEdge, quality] of STEPS) {
    smaller = await drawn(image, longestEdge, quality);
    if (!smaller || smaller.size <= limit) return smaller;
  }
  return smaller;
}

/**
 * A picture above the limit as a JPEG within it, or as near as it gets. Everything else comes back unchanged,
 * also a picture that this browser can't read. A limit of 0 is none.
 */
export async function compressImageToLimit(file: File, limit: number): Promise<File> {
  if (!limit || file.size <= limit || !file.type.startsWith('image/')) return file;
  const smaller = await withImageOf(file, (image) => smallestNeeded(image, limit)).catch(() => null);
  if (!smaller || smaller.size >= file.size) return file;
  return new File([smaller], `${fileBaseName(file.name)}.jpg`, { type: 'image/jpeg' });
}

export async function compressImageWithinLimit(file: File, limit: number): Promise<File> {
  const compressed = await compressImageToLimit(file, limit);
  if (!limit || compressed.size <= limit) return compressed;
  throw new UserRefusal(`素材文件过大，请压缩到 ${Math.max(1, Math.floor(limit / 1024 ** 2))}MB 以内后重试`);
}
