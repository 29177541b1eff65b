/*
 * Answers depth requests from a reusable worker thread and hashes the model file. Requests are
 * chained on one promise, so each waits until the one before it has settled, then checks the
 * model, starts a thread if none lives and waits for a single reply. Closing stops the thread and
 * makes later requests fail.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { Worker } from 'node:worker_threads';
import { optimizeWebAssembly } from '../cloud/optimizeWebAssembly';
import {
  type DepthPlane,
  type DepthReply,
  type DepthRequest,
  type DepthWorkerInput,
  runDepthWorker,
} from './depthWorker';

export type PoseDepthService = ReturnType<typeof createPoseDepthService>;

/** Runs the depth model in one worker thread, which starts on first use and takes one request at a time. */
export function createPoseDepthService(modelPath: string) {
  let worker: Worker | null = null;
  let digest: string | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let isClosed = false;

  // Only a successful read is remembered, so a call after a failure looks for the file again. Each
  // request passes here first, which reports a missing model before a thread is started.
  async function modelSha256(): Promise<string> {
    if (digest) return digest;
    const model = await readFile(modelPath).catch((cause) => {
      throw new Error('本机未安装深度模型，无法处理姿势图，请重新安装客户端后重试', { cause });
    });
    digest = createHash('sha256').update(model).digest('hex');
    return digest;
  }

  function startWorker(): Worker {
    const runtimePath = createRequire(import.meta.url).resolve('onnxruntime-web');
    const workerData: DepthWorkerInput = { modelPath, runtimePath };
    optimizeWebAssembly(true);
    const started = new Worker(`(${runDepthWorker})(require)`, { eval: true, workerData });
    // An error ends the thread, and the running request fails on its exit.
    started.on('error', (error) => console.error('[orvx] the depth worker failed', error));
    started.once('exit', () => {
      worker = null;
    });
    return started;
  }

  async function run(request: DepthRequest): Promise<DepthPlane> {
    await modelSha256();
    // Checked after the wait, since `close` may have run while the file was being read, and a
    // thread started now would outlive it.
    if (isClosed) throw new Error('POSE_DEPTH_CLOSED');
    worker ??= startWorker();
    const thread = worker;
    const reply = await new Promise<DepthReply>((resolve) => {
      // A thread that dies sends no message, so its exit settles the promise too, or the queue
      // would wait forever.
      const onExit = () => resolve({ error: 'The depth worker exited' });
      thread.once('exit', onExit).once('message', (message: DepthReply) => {
        thread.off('exit', onExit);
        resolve(message);
      });
      thread.postMessage(request);
    });
    if ('error' in reply) throw new Error('深度模型无法运行，请重新安装客户端后重试', { cause: reply.error });
    return reply.plane;
  }

  return {
    modelSha256,
    infer(request: DepthRequest): Promise<DepthPlane> {
      const result = queue.then(() => run(request));
      // The queue keeps a copy that can't reject, so one failure doesn't block the next request.
      // The caller still sees it through `result`.
      queue = result.catch(() => {});
      return result;
    },
    async close(): Promise<void> {
      isClosed = true;
      await worker?.terminate();
    },
  };
}
