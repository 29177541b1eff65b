import { parentPort, workerData } from 'node:worker_threads';
import type { BrokenHistory, HistoryOrder } from './playHistories';
import { playHistory } from './playHistory';

const { first, last, step, isTold }: HistoryOrder = workerData;

for (let seed = first; seed <= last; seed += step) {
  const broken = await playHistory(seed).catch((error: Error) => [String(error.stack)]);
  if (broken.length === 0 && !isTold) continue;
  const story: string[] = [];
  await playHistory(seed, (line) => story.push(line)).catch(() => {});
  parentPort?.postMessage({ seed, broken, story } satisfies BrokenHistory);
}
