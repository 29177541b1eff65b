import type { ELK, ElkNode } from 'elkjs/lib/elk-api';
import { UserRefusal } from '../../../contracts/errors/customerMessage';

interface LayoutEngine {
  elk: ELK;
  /** Rejects when the worker is stopped or cannot be loaded, which the engine itself would never report. */
  failure: Promise<never>;
  stop(): void;
}

let engine: Promise<LayoutEngine> | undefined;

/** Lays the graph out in a worker, which starts at the first call and lives until it is stopped. */
export async function runLayoutEngine(root: ElkNode): Promise<ElkNode> {
  engine ??= startEngine();
  const { elk, failure } = await engine;
  return Promise.race([failure, elk.layout(root)]);
}

/** Fails the layout under way. */
export async function stopLayoutEngine(): Promise<void> {
  const running = await engine;
  engine = undefined;
  running?.stop();
}

async function startEngine(): Promise<LayoutEngine> {
  const [{ default: Elk }, { default: workerUrl }] = await Promise.all([
    import('elkjs/lib/elk-api'),
    import('elkjs/lib/elk-worker.min.js?url'),
  ]);
  const worker = new Worker(workerUrl);
  let fail = (_: Error) => {};
  const failure = new Promise<never>((_, reject) => {
    fail = reject;
  });
  worker.addEventListener('error', () => fail(new Error()));
  function stop(): void {
    worker.terminate();
    fail(new UserRefusal('已停止整理，卡片没有移动'));
  }
  return { elk: new Elk({ workerFactory: () => worker }), failure, stop };
}
