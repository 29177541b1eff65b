import type { SliceJob } from './writeSliceJobs';

export interface WorkerInput {
  /** Red, green, blue and alpha of each pixel, line by line; shared, and only read. */
  bitmap: SharedArrayBuffer;
  width: number;
  jobs: SliceJob[];
}

export interface WorkerReport {
  ok: boolean;
  error?: string;
}

/**
 * The worker thread's program. It is passed as source text, because a thread can't load a part of the bundled host, so
 * it must not reference anything outside the function.
 */
export function workOnSlices(load: NodeJS.Require): void {
  const { parentPort, workerData } = load('node:worker_threads') as typeof import('node:worker_threads');
  const { crc32, deflateSync } = load('node:zlib') as typeof import('node:zlib');
  const { writeFileSync } = load('node:fs') as typeof import('node:fs');
  const { bitmap, width: lineWidth, jobs } = workerData as WorkerInput;
  const pixels = Buffer.from(bitmap);

  const encodeCropPng = ({ x, y, width, height }: SliceJob): Buffer => {
    const lineLength = 1 + width * 4;
    const lines = Buffer.alloc(lineLength * height);
    for (let line = 0; line < height; line++) {
      const start = ((y + line) * lineWidth + x) * 4;
      // The byte before each line names its filter: none.
      pixels.copy(lines, line * lineLength + 1, start, start + width * 4);
    }
    const header = Buffer.alloc(13);
    header.writeUInt32BE(width, 0);
    header.writeUInt32BE(height, 4);
    // Eight bits per channel, RGBA; the remaining fields have only one valid value.
    header.set([8, 6], 8);
    const signature = Buffer.from('89504e470d0a1a0a', 'hex');
    const content = deflateSync(lines, { level: 1 });
    return Buffer.concat([signature, ...chunk('IHDR', header), ...chunk('IDAT', content), ...chunk('IEND')]);
  };

  const chunk = (type: string, content = Buffer.alloc(0)): Buffer[] => {
    const [length, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(content.length);
    sum.writeUInt32BE(crc32(content, crc32(type)));
    return [length, Buffer.from(type), content, sum];
  };

  try {
    for (const job of jobs) writeFileSync(job.outputPath, encodeCropPng(job));
    parentPort?.postMessage({ ok: true });
  } catch (error) {
    parentPort?.postMessage({ ok: false, error: error instanceof Error ? error.message : '' });
  }
}
