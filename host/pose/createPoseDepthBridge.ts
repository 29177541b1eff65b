/*
 * Turns the bytes of a photo into its upright size, a verdict on its use, or a grey PNG of its
 * depth. Nothing is kept between calls: each operation opens the payload again, and `assess` and
 * `prepareDepth` read the size with `inspect` before they run the model through `estimate`. The
 * depth plane comes back with its minimum and range, from which one judges contrast and the other
 * scales the greys.
 */
import type { PoseAssessment, PoseDepthMap, PosePhotoFacts } from '../../contracts/bridge/poseChannels';
import { isPosePhotoSize } from '../../contracts/pose/poseAssets';
import { asPlainObject } from '../../contracts/values/records';
import { openPicture } from '../files/openPicture';
import type { PoseDepthService } from './createPoseDepthService';

const MODEL_SIDE = 518;
/** The channel statistics that the model's input is normalised with. */
const CHANNELS = [
  { mean: 0.485, deviation: 0.229 },
  { mean: 0.456, deviation: 0.224 },
  { mean: 0.406, deviation: 0.225 },
];
const MIN_SIDE = 256;
const MAX_MAP_SIDE = 2048;

const invalidPhoto = (cause?: unknown) => new Error('POSE_DEPTH_IMAGE_INVALID', { cause });

function openPhoto(payload: unknown) {
  const { bytes } = asPlainObject(payload);
  if (!(bytes instanceof Uint8Array) || !isPosePhotoSize(bytes.length)) throw invalidPhoto();
  return openPicture(bytes).autoOrient();
}

async function inspect(payload: unknown): Promise<PosePhotoFacts> {
  const { autoOrient, format } = await openPhoto(payload)
    .metadata()
    .catch((cause) => Promise.reject(invalidPhoto(cause)));
  return { width: autoOrient.width, height: autoOrient.height, format };
}

/** The three depth operations, over the bytes of a photo. */
export function createPoseDepthBridge({
  infer,
  modelSha256,
}: Pick<PoseDepthService, 'infer' | 'modelSha256'>) {
  async function estimate(payload: unknown) {
    const rgb = await openPhoto(payload)
      .flatten({ background: '#fff' })
      .toColourspace('srgb')
      .resize(MODEL_SIDE, MODEL_SIDE, { fit: 'fill' })
      .raw()
      .toBuffer();
    const area = MODEL_SIDE * MODEL_SIDE;
    const pixels = new Float32Array(area * 3);
    // The picture arrives interleaved as RGB, but the model takes one whole plane per colour. With
    // an area of 268324, the green of the second pixel is read from `rgb[4]` and written to
    // `pixels[268325]`.
    for (const [channel, { mean, deviation }] of CHANNELS.entries()) {
      for (let at = 0; at < area; at += 1) {
        pixels[channel * area + at] = ((rgb[at * 3 + channel] ?? 0) / 255 - mean) / deviation;
      }
    }
    const plane = await infer({ pixels, side: MODEL_SIDE });
    // Spreading the plane into `Math.min` would pass each value as an argument and could overflow
    // the stack. An empty plane makes `reduce` throw.
    const far = plane.values.reduce((a, b) => Math.min(a, b));
    const range = plane.values.reduce((a, b) => Math.max(a, b)) - far;
    return { ...plane, far, range };
  }

  return {
    inspect,

    async assess(payload: unknown): Promise<PoseAssessment> {
      const { width, height } = await inspect(payload);
      if (Math.min(width, height) < MIN_SIDE) return { usable: false, reason: 'too_small' };
      const { range } = await estimate(payload);
      return range > 0 ? { usable: true } : { usable: false, reason: 'no_depth_contrast' };
    },

    async prepareDepth(payload: unknown): Promise<PoseDepthMap> {
      const photo = await inspect(payload);
      const { values, width, height, far, range } = await estimate(payload);
      // With far 2 and range 4, a value of 3 becomes round(0.25 * 255) = 64. A flat plane has
      // range 0, and dividing by 1 then gives black instead of NaN.
      const grey = Uint8Array.from(values, (value) => Math.round(((value - far) / (range || 1)) * 255));
      // A 4096 by 3000 photo is halved to 2048 by 1500, and a smaller one keeps its size. Rounding
      // up leaves a very thin side at least one pixel.
      const scale = Math.min(1, MAX_MAP_SIDE / Math.max(photo.width, photo.height));
      const { data, info } = await openPicture(grey, { raw: { width, height, channels: 1 } })
        .resize(Math.ceil(photo.width * scale), Math.ceil(photo.height * scale), { fit: 'fill' })
        .toColourspace('b-w')
        .png()
        .toBuffer({ resolveWithObject: true });
      return { bytes: data, width: info.width, height: info.height, modelSha256: await modelSha256() };
    },
  };
}
