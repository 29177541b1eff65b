import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { build } from 'vite';
import { projectRoot } from '../../scripts/projectRoot.mjs';

/** Which seeds a worker plays. */
export interface HistoryOrder {
  first: number;
  last: number;
  step: number;
  /** Tells of every history, also when no promise was broken. */
  isTold: boolean;
}

export interface BrokenHistory {
  seed: number;
  broken: string[];
  /** What happened, line by line. */
  story: string[];
}

/** Plays a history for each seed, on all cores, and gives those in which a promise to the user was broken. */
export async function playHistories(order: Pick<HistoryOrder, 'first' | 'last' | 'isTold'>) {
  const { first, last } = order;
  const cores = Number(process.env.ORVX_CORES) || availableParallelism();
  const step = Math.min(cores, last - first + 1);
  const program = await buildWorker();
  const found: BrokenHistory[] = [];
  try {
    await Promise.all(
      Array.from({ length: step }, async (_, place) => {
        const worker = new Worker(join(program, 'historyWorker.js'), {
          workerData: { ...order, first: first + place, step } satisfies HistoryOrder,
        });
        worker.on('message', (history: BrokenHistory) => found.push(history));
        await once(worker, 'exit');
      }),
    );
  } finally {
    rmSync(program, { recursive: true });
  }
  return found.sort((a, b) => a.seed - b.seed);
}

/** Threads of Node.js read no TypeScript. The program lies in the project's folder, where its packages are found. */
async function buildWorker(): Promise<string> {
  const outDir = join(projectRoot, `.cache/simulation-${process.pid}`);
  await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    build: { ssr: 'tests/simulation/historyWorker.ts', outDir, target: 'node20', sourcemap: 'inline' },
  });
  return outDir;
}
