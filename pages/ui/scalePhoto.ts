import type { PreviewRequest } from './previewWorker';
import workerUrl from './previewWorker?worker&url';

/** A large photo takes hundreds of megabytes while it is decoded, so they take turns. */
let lastTurn: Promise<unknown> = Promise.resolve();
let waiting = 0;
let worker: Worker | undefined;

/** In a worker, since scaling a large photo takes a second. */
function decode(request: PreviewRequest): Promise<ImageBitmap | null> {
  const decoder = worker ?? new Worker(workerUrl, { type: 'module' });
  worker = decoder;
  return new Promise((resolve) => {
    decoder.onerror = () => {
      // It may never answer again, and the next photos would wait for ever.
      decoder.terminate();
      worker = undefined;
      resolve(null);
    };
    decoder.onmessage = ({ data }: MessageEvent<ImageBitmap | null>) => resolve(data);
    decoder.postMessage(request);
  });
}

/** Ends the worker with the last photo. */
function endTurn(): void {
  waiting -= 1;
  if (waiting > 0) return;
  worker?.terminate();
  worker = undefined;
}

/**
 * The photo in the width that is asked for when its turn comes; 0 if it isn't wanted any more. Null without a width,
 * and for a file that can't be decoded.
 */
export function scalePhoto(file: File, widthNow: () => number): Promise<ImageBitmap | null> {
  waiting += 1;
  const scaled = lastTurn.then(() => {
    const width = widthNow();
    return width ? decode({ file, width }) : null;
  });
  lastTurn = scaled.catch(() => {}).then(endTurn);
  return scaled;
}
