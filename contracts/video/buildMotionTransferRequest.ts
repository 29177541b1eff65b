/*
 * Turns an untyped form value and an untyped capability into the body of a motion transfer
 * request. The capability is parsed and checked for obstacles first, because the later checks
 * compare the input with its model, resolutions, image limit and numeric ranges. Two helpers then
 * rebuild the reference images and the params member by member, so input members that are not
 * picked here do not reach the body. The first check that fails ends the call with an error whose
 * message is a code.
 */
import { safeHttpsUrl } from '../values/addresses';
import { wireBusinessMode } from '../values/businessMode';
import { isSafeAssetId } from '../values/ids';
import { asPlainObject, record } from '../values/records';
import { isFiniteNumber } from './capabilityFields';
import { ensure, ensureRequestId } from './ensure';
import {
  isMotionTransferModelId,
  MOTION_NUMBERS,
  type MotionTransferCapability,
  motionTransferCapability,
  motionTransferObstacles,
} from './motionTransfer';
import { inNumericRange } from './motionTransferSchema';
import { isStartTime, risesStrictly } from './validateMotionTransferDraft';

export type MotionTransferRequest = ReturnType<typeof buildMotionTransferRequest>;

/** The only body that is sent for motion transfer. Throws the code of the first problem. */
export function buildMotionTransferRequest(value: unknown, capability: unknown) {
  const parsed = motionTransferCapability(capability);
  ensure(parsed, 'capability_missing');
  // Just the first obstacle is taken; its first element becomes the error code.
  const [obstacle] = motionTransferObstacles(asPlainObject(capability), parsed.contractValid);
  if (obstacle) throw new Error(obstacle[0]);

  const input = record(value);
  ensure(input, 'request_invalid');
  ensure(isMotionTransferModelId(input.model), 'model_invalid');
  // A known model id is not enough: a capability loaded for one model must not approve values
  // meant for another.
  ensure(input.model === parsed.model, 'capability_model_mismatch');
  ensure(
    input.business_mode === 'domestic' || input.business_mode === 'crossBorder',
    'business_mode_invalid',
  );
  const clientRequestId = ensureRequestId(input.client_request_id);
  const videoUrl = safeHttpsUrl(input.video_url);
  ensure(videoUrl, 'video_url_invalid');
  ensure(input.image_url !== undefined, 'image_url_required');
  const imageUrl = safeHttpsUrl(input.image_url);
  ensure(imageUrl, 'image_url_invalid');
  const { duration, reference_images: given } = input;
  // This has to pass before the images are read, because each start time is tested against the
  // duration.
  ensure(isFiniteNumber(duration) && duration > 0, 'duration_invalid');
  const resolution = parsed.options.resolutions.find((known) => known === input.resolution);
  ensure(resolution, 'resolution_invalid');

  ensure(
    Array.isArray(given) && given.length >= 1 && given.length <= parsed.maxReferenceImages,
    'reference_image_count_invalid',
  );
  const images = given.map((image, index) => referenceImage(image, index === 0, duration));
  // The first image is stated twice, as `image_url` and as the first list entry. The comparison
  // uses the results of `safeHttpsUrl`, not the raw input.
  ensure(images[0]?.url === imageUrl, 'image_url_mismatch');
  ensure(
    risesStrictly(images.map((image) => image.start_time_seconds)),
    'reference_image_start_time_not_increasing',
  );

  return {
    model: parsed.model,
    business_mode: wireBusinessMode(input.business_mode),
    workspace: 'video',
    output_count: 1,
    client_request_id: clientRequestId,
    video_url: videoUrl,
    image_url: imageUrl,
    reference_images: images,
    duration,
    resolution,
    params: parameters(input.params, resolution, parsed),
  };
}

function referenceImage(value: unknown, isFirst: boolean, duration: number) {
  const image = record(value);
  ensure(image, 'reference_image_invalid');
  const { asset_id: id, start_time_seconds: time } = image;
  // An asset id alone is enough for a later image, but the first one needs a URL to compare with
  // `image_url`.
  ensure(!isFirst || image.url !== undefined, 'reference_image_first_url_required');
  ensure(id !== undefined || image.url !== undefined, 'reference_image_invalid');
  ensure(id === undefined || isSafeAssetId(id), 'reference_image_asset_id_invalid');
  const url = safeHttpsUrl(image.url);
  ensure(image.url === undefined || url, 'reference_image_url_invalid');
  ensure(isStartTime(time, duration), 'reference_image_start_time_invalid');
  ensure(!isFirst || time === 0, 'reference_image_first_start_time_invalid');
  // A missing id or URL leaves its key out instead of sending it as undefined.
  return { ...(id ? { asset_id: id } : {}), ...(url ? { url } : {}), start_time_seconds: time };
}

function parameters(value: unknown, resolution: string, { numeric, options }: MotionTransferCapability) {
  const params = record(value);
  ensure(params, 'params_invalid');
  // All types are checked before any range, so a missing last number is reported ahead of a first
  // number that is out of range.
  for (const name of MOTION_NUMBERS) ensure(isFiniteNumber(params[name]), `${name}_invalid`);
  for (const name of MOTION_NUMBERS) ensure(inNumericRange(params[name], numeric[name]), `${name}_invalid`);
  // The params repeat the resolution, and both statements must agree.
  ensure(params.output_resolution === resolution, 'output_resolution_invalid');
  const qualityMode = options.qualityModes.find((known) => known === params.quality_mode);
  ensure(qualityMode, 'quality_mode_invalid');
  return {
    frame_rate: Number(params.frame_rate),
    output_resolution: resolution,
    quality_mode: qualityMode,
    jitter_strength: Number(params.jitter_strength),
    pose_strength: Number(params.pose_strength),
    capability_driven: true,
    feature: 'motion_transfer',
  };
}
