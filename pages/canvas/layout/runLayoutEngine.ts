import type { ELK, ElkNode } from 'elkjs/lib/elk-api';

interface LayoutEngine {
  elk: ELK;
  /** Rejects when the worker cannot be loaded, which the engine itself would never report. */
  failure: Promise<never>;
}

let engine: Promise<LayoutEngine> | undefined;

/** Lays the graph out in a worker, which starts at the first call and lives as long as the page. */
export async function runLayoutEngine(root: ElkNode): Promise<ElkNode> {
  engine ??= startEngine();
  const { elk, failure } = await engine;
  return Promise.race([failure, elk.layout(root)]);
}

async function startEngine(): Promise<LayoutEngine> {
  const [{ default: Elk }, { default: workerUrl }] = await Promise.all([
    import('elkjs/lib/elk-api'),
    import('elkjs/lib/elk-worker.min.js?url'),
  ]);
  const worker = new Worker(workerUrl);
  const failure = new Promise<never>((_, reject) =>
    worker.addEventListener('error', () => reject(new Error())),
  );
  return { elk: new Elk({ workerFactory: () => worker }), failure };
}
