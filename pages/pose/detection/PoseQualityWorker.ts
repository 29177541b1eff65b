import { PoseLandmarker } from '@mediapipe/tasks-vision';
import { poseResourceUrl } from '../../../contracts/pose/poseResources';
import type { PoseWorkerReply, PoseWorkerRequest } from './landmarks';

/** A photo with this many people needs review anyway, so more are not searched for. */
const MAX_PEOPLE = 5;

async function detect(bitmap: ImageBitmap): Promise<PoseWorkerReply> {
  try {
    const { origin } = location;
    const landmarker = await PoseLandmarker.createFromOptions(
      { wasmLoaderPath: poseResourceUrl('loader', origin), wasmBinaryPath: poseResourceUrl('wasm', origin) },
      { baseOptions: { modelAssetPath: poseResourceUrl('model', origin) }, numPoses: MAX_PEOPLE },
    );
    return { ok: true, poses: landmarker.detect(bitmap).landmarks };
  } catch (error) {
    return { ok: false, error: String(error) };
  }
}

addEventListener('message', async ({ data }: MessageEvent<PoseWorkerRequest>) => {
  postMessage(await detect(data.bitmap));
});
