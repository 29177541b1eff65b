import type { ShrinkRequest } from './compressImage';

/** Longest edge in pixels and quality, from the best picture to the smallest. */
const STEPS = [
  [2400, 0.9],
  [2200, 0.86],
  [2000, 0.82],
  [1800, 0.78],
  [1600, 0.74],
  [1400, 0.7],
] as const;

async function drawn(picture: ImageBitmap, longestEdge: number, quality: number): Promise<Blob> {
  const scale = Math.min(1, longestEdge / Math.max(picture.width, picture.height));
  const [width, height] = [picture.width, picture.height].map((edge) =>
    Math.max(1, Math.round(edge * scale)),
  );
  const canvas = new OffscreenCanvas(width ?? 1, height ?? 1);
  const surface = canvas.getContext('2d');
  if (!surface) throw new Error('The browser draws nothing in a worker');
  // What is transparent would turn black in a JPEG.
  surface.fillStyle = '#fff';
  surface.fillRect(0, 0, canvas.width, canvas.height);
  surface.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: 'image/jpeg', quality });
}

async function smallestNeeded({ file, limit }: ShrinkRequest): Promise<Blob | null> {
  const picture = await createImageBitmap(file);
  let smaller: Blob | null = null;
  for (const [longestEdge, quality] of STEPS) {
    smaller = await drawn(picture, longestEdge, quality);
    if (smaller.size <= limit) break;
  }
  return smaller;
}

/** Replies with the picture as a JPEG within the limit, or as near as it gets; null when it can't be read. */
self.onmessage = async ({ data }: MessageEvent<ShrinkRequest>) =>
  self.postMessage(await smallestNeeded(data).catch(() => null));
