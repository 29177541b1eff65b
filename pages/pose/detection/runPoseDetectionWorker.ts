import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { Person, PoseWorkerReply, PoseWorkerRequest } from './landmarks';

const DETECTION_TIMEOUT_MS = 30_000;

const unavailable = () => new UserRefusal('本地人体模型不可用');
const cancelled = () => new UserRefusal('人体检测已取消');

/** Finds the people in a bitmap, which is transferred. Each detection starts its own worker and terminates it. */
export async function runPoseDetectionWorker(
  bitmap: ImageBitmap,
  workerUrl: string,
  signal?: AbortSignal,
): Promise<Person[]> {
  if (signal?.aborted) throw cancelled();
  const worker = new Worker(workerUrl, { type: 'module' });
  let timer: ReturnType<typeof setTimeout> | undefined;
  let cancel = () => {};
  try {
    return await new Promise<Person[]>((resolve, reject) => {
      timer = setTimeout(() => reject(new UserRefusal('人体检测超时')), DETECTION_TIMEOUT_MS);
      cancel = () => reject(cancelled());
      signal?.addEventListener('abort', cancel);
      worker.onerror = () => reject(unavailable());
      worker.onmessage = ({ data }: MessageEvent<PoseWorkerReply | undefined>) =>
        data?.ok === true ? resolve(data.poses) : reject(unavailable());
      worker.postMessage({ requestId: 'pose-reference', bitmap } satisfies PoseWorkerRequest, [bitmap]);
    });
  } catch (error) {
    throw error instanceof Error ? error : unavailable();
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    worker.onerror = null;
    worker.onmessage = null;
    worker.terminate();
  }
}
