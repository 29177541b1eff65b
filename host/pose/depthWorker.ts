export interface DepthWorkerInput {
  modelPath: string;
  /** The resolved entry of the inference package: a thread started from text has no folder to resolve it from. */
  runtimePath: string;
}

export interface DepthRequest {
  /** Three planes of `side` by `side` values: red, green and blue. */
  pixels: Float32Array;
  side: number;
}

export interface DepthPlane {
  values: Float32Array;
  width: number;
  height: number;
}

export type DepthReply = { plane: DepthPlane } | { error: string };

/** The whole program of the worker thread. It is started from its own text, so it uses nothing from outside. */
export function runDepthWorker(load: NodeJS.Require): void {
  const { parentPort, workerData } = load('node:worker_threads') as typeof import('node:worker_threads');
  const { readFileSync } = load('node:fs') as typeof import('node:fs');
  const { modelPath, runtimePath } = workerData as DepthWorkerInput;
  const runtime = load(runtimePath) as typeof import('onnxruntime-web');
  runtime.env.wasm.numThreads = 1;
  let session: import('onnxruntime-web').InferenceSession | undefined;

  const infer = async ({ pixels, side }: DepthRequest): Promise<DepthPlane> => {
    session ??= await runtime.InferenceSession.create(readFileSync(modelPath));
    const input = new runtime.Tensor('float32', pixels, [1, 3, side, side]);
    const [output] = Object.values(await session.run({ [session.inputNames[0] ?? '']: input }));
    const [height = 0, width = 0] = output?.dims.slice(-2) ?? [];
    if (!(output?.data instanceof Float32Array) || output.data.length !== width * height) {
      throw new Error('The model did not return one depth plane');
    }
    return { values: output.data, width, height };
  };

  parentPort?.on('message', (request: DepthRequest) => {
    infer(request).then(
      (plane) => parentPort.postMessage({ plane }),
      (error) => parentPort.postMessage({ error: String(error) }),
    );
  });
}
