import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { createLimiter } from '../../../contracts/values/createLimiter';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import workerUrl from './shrinkPictureWorker?worker&url';

export interface ShrinkRequest {
  file: File;
  limit: number;
}

/** A large photo takes hundreds of megabytes while it is decoded. */
const inTurn = createLimiter(1);

/** In a worker, since decoding and encoding a large photo takes seconds. */
async function shrink(request: ShrinkRequest): Promise<Blob | null> {
  const worker = new Worker(workerUrl, { type: 'module' });
  try {
    return await new Promise<Blob | null>((resolve) => {
      worker.onerror = () => resolve(null);
      worker.onmessage = ({ data }: MessageEvent<Blob | null>) => resolve(data);
      worker.postMessage(request);
    });
  } finally {
    worker.terminate();
  }
}

/**
 * A picture above the limit as a JPEG within it, or as near as it gets. Everything else comes back unchanged,
 * also a picture that this browser can't read. A limit of 0 is none.
 */
export async function compressImageToLimit(file: File, limit: number): Promise<File> {
  if (!limit || file.size <= limit || !file.type.startsWith('image/')) return file;
  const smaller = await inTurn(() => shrink({ file, limit }));
  if (!smaller || smaller.size >= file.size) return file;
  return new File([smaller], `${fileBaseName(file.name)}.jpg`, { type: 'image/jpeg' });
}

export async function compressImageWithinLimit(file: File, limit: number): Promise<File> {
  const compressed = await compressImageToLimit(file, limit);
  if (!limit || compressed.size <= limit) return compressed;
  throw new UserRefusal(`素材文件过大，请压缩到 ${Math.max(1, Math.floor(limit / 1024 ** 2))}MB 以内后重试`);
}
