import { useEffect, useRef } from 'react';
import styles from './FilePreviewImage.module.css';
import type { PreviewRequest } from './previewWorker';
import workerUrl from './previewWorker?worker&url';

/** A large photo takes hundreds of megabytes while it is decoded, so they take turns. */
let lastDrawing: Promise<void> = Promise.resolve();
let waiting = 0;
let worker: Worker | undefined;

/** In a worker, since scaling a large photo takes a second. */
function decode(request: PreviewRequest): Promise<ImageBitmap | null> {
  const decoder = worker ?? new Worker(workerUrl, { type: 'module' });
  worker = decoder;
  return new Promise((resolve) => {
    decoder.onerror = () => {
      // It may never answer again, and the next drawings would wait for ever.
      decoder.terminate();
      worker = undefined;
      resolve(null);
    };
    decoder.onmessage = ({ data }: MessageEvent<ImageBitmap | null>) => resolve(data);
    decoder.postMessage(request);
  });
}

/** Runs the drawings one after the other, and ends the worker with the last. */
function enqueue(draw: () => Promise<void>): void {
  waiting += 1;
  lastDrawing = lastDrawing
    .then(draw)
    .catch(() => {})
    .then(() => {
      waiting -= 1;
      if (waiting > 0) return;
      worker?.terminate();
      worker = undefined;
    });
}

/** A preview of a local image file, cropped to its box. A file that can't be decoded stays blank. */
export function FilePreviewImage({ file, alt }: { file: File; alt: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isWanted = true;
    const draw = async () => {
      const place = canvas.current;
      if (!isWanted || !place) return;
      // A wide picture is cropped at the sides, so it needs more than the box's width.
      const width = Math.ceil(place.clientWidth * devicePixelRatio * 2) || 320;
      const picture = await decode({ file, width });
      if (picture && isWanted) {
        Object.assign(place, { width: picture.width, height: picture.height });
        place.getContext('2d')?.drawImage(picture, 0, 0);
      }
      picture?.close();
    };
    enqueue(draw);
    return () => {
      isWanted = false;
    };
  }, [file]);
  return (
    <canvas
      ref={canvas}
      className={styles.image}
      role={alt ? 'img' : undefined}
      aria-label={alt || undefined}
      aria-hidden={!alt || undefined}
    />
  );
}
