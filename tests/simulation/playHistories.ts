import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { build, normalizePath, type Plugin } from 'vite';
import { projectRoot } from '../../scripts/projectRoot.mjs';

interface Selection {
  /** All flows when absent. */
  flowNames?: string[];
  /** Replaces each flow's own number. */
  histories?: number;
  /** Plays only this history, and reports its log even if it passes. */
  seed?: number;
  cores?: number;
}

/** A worker plays every `workers`th seed of each flow, starting at its `place`. */
export interface WorkerOrder extends Selection {
  place: number;
  workers: number;
}

export interface FlowReport {
  flow: string;
  played: number;
  milliseconds: number;
  failures: { seed: number; violations: string[]; log: string[] }[];
}

/** Plays the selected histories in worker threads, and returns one report for each flow. */
export async function playHistories(selection: Selection): Promise<FlowReport[]> {
  const workers = selection.seed ? 1 : (selection.cores ?? availableParallelism());
  const program = await buildWorker();
  const reports = new Map<string, FlowReport>();
  const add = (part: FlowReport) => {
    const { played = 0, milliseconds = 0, failures = [] } = reports.get(part.flow) ?? {};
    reports.set(part.flow, {
      flow: part.flow,
      played: played + part.played,
      milliseconds: milliseconds + part.milliseconds,
      failures: [...failures, ...part.failures].sort((a, b) => a.seed - b.seed),
    });
  };
  try {
    await Promise.all(
      Array.from({ length: workers }, async (_, place) => {
        const workerData: WorkerOrder = { ...selection, place, workers };
        const worker = new Worker(join(program, 'historyWorker.js'), { workerData });
        worker.on('message', add);
        await once(worker, 'exit');
      }),
    );
  } finally {
    rmSync(program, { recursive: true });
  }
  return [...reports.values()];
}

/** What the host's code imports, and the file in `system/` that it gets instead. */
const REPLACED_MODULES: [RegExp, string][] = [
  [/^node:fs(?:\/promises)?$/, 'files'],
  [/^undici$/, 'network'],
  [/^node:timers\/promises$|\/timeLimit$/, 'timers'],
];

const simulatedSystem: Plugin = {
  name: 'simulated-system',
  enforce: 'pre',
  resolveId(source, importer) {
    if (!importer?.startsWith(normalizePath(join(projectRoot, 'host/')))) return null;
    const file = REPLACED_MODULES.find(([pattern]) => pattern.test(source))?.[1];
    return file && normalizePath(join(projectRoot, `tests/simulation/system/${file}.ts`));
  },
};

/** Worker threads can't load TypeScript. The bundle is written inside the project so that it finds its packages. */
async function buildWorker(): Promise<string> {
  const outDir = join(projectRoot, `.cache/simulation-${process.pid}`);
  await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    plugins: [simulatedSystem],
    build: { ssr: 'tests/simulation/historyWorker.ts', outDir, target: 'node20', sourcemap: 'inline' },
  });
  return outDir;
}
