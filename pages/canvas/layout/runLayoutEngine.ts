import type { ELK, ElkNode } from 'elkjs/lib/elk-api';
import { UserRefusal } from '../../../contracts/errors/customerMessage';

interface LayoutEngine {
  elk: ELK;
  /** Rejects when the worker is stopped or cannot be loaded, which the engine itself would never report. */
  failure: Promise<never>;
  stop(): void;
}

let engine: Promise<LayoutEngine> | undefined;

/** Lays the graph out in a worker, which starts at the first call and lives until it fails or is stopped. */
export async function runLayoutEngine(root: ElkNode): Promise<ElkNode> {
  engine ??= startEngine();
  const used = engine;
  try {
    const { elk, failure } = await used;
    return await Promise.race([failure, elk.layout(root)]);
  } catch (error) {
    if (engine === used) void stopLayoutEngine();
    throw error;
  }
}

/** Fails the layout under way. */
export async function stopLayoutEngine(): Promise<void> {
  const stopped = engine;
  engine = undefined;
  (await stopped?.catch(() => undefined))?.stop();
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
