import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import { openPicture } from '../files/openPicture';
import { type WorkerInput, type WorkerReport, workOnSlices } from './pngSliceWorker';
import type { Mother, SliceJob } from './writeSliceJobs';

/** Encodes tiles on several threads, which all read one copy of the picture's pixels. */
export async function writePngSlicesWithWorkers(
  { bytes, width, height }: Mother,
  jobs: SliceJob[],
): Promise<void> {
  const pixels = await openPicture(bytes).toColourspace('srgb').ensureAlpha().raw().toBuffer();
  if (pixels.length !== width * height * 4) throw new Error('unexpected bitmap size');
  const bitmap = new SharedArrayBuffer(pixels.length);
  new Uint8Array(bitmap).set(pixels);
  const lists = distributeSliceJobs(jobs, sliceWorkerCount(jobs.length));
  const workers = lists.map((list) => runPngSliceWorker({ bitmap, width, jobs: list }));
  // Stop the workers first: a running one would race with the fallback that rewrites the tiles.
  await Promise.allSettled(workers);
  await Promise.all(workers);
}

/** One processor stays free for the rest of the program. */
export const sliceWorkerCount = (jobs: number, processors = availableParallelism()): number =>
  Math.max(1, Math.min(jobs, processors - 1, 4));

export function distributeSliceJobs<Job>(jobs: Job[], workers: number): Job[][] {
  const lists = Array.from({ length: workers }, (_, list) => jobs.filter((_, job) => job % workers === list));
  return lists.filter((list) => list.length > 0);
}

function runPngSliceWorker(input: WorkerInput): Promise<void> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(`(${workOnSlices})(require)`, { eval: true, workerData: input });
    let report: WorkerReport | undefined;
    let failure: Error | undefined;
    worker.on('message', (message: WorkerReport) => {
      report = message;
    });
    worker.on('error', (error: Error) => {
      failure = error;
    });
    worker.on('exit', (code) => {
      if (report?.ok) resolve();
      else reject(failure ?? new Error(report?.error || `slice worker exited ${code}`));
    });
  });
}
