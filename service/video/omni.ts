import type { SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { videoOrder } from './videoOrder';

export const isOmni = (modelId: string): boolean =>
  modelId === 'video_google_omni' || modelId === 'video_omni';

export const omniCapability = {
  model_id: 'video_google_omni',
  display_name: 'OMNI',
  enabled: true,
  available: true,
  points_per_second: 1,
  required_fields: ['prompt'],
  field_schema: {
    prompt: {},
    duration: { enum: [4, 6, 8, 10] },
    aspect_ratio: { enum: ['16:9', '9:16'], default: '16:9' },
    resolution: { enum: ['720p', '1080p'], default: '720p' },
    images: { maxItems: 1 },
    video: { maxItems: 1 },
  },
};

/** Checks an OMNI body of the legacy route and says what it asks for and costs. */
export function assessOmni({ state, body }: SignedInCall, modelId: string) {
  const schema = omniCapability.field_schema;
  const plan = {
    prompt: text(body.prompt, body.user_requirements),
    ratio: text(body.aspect_ratio, body.aspectRatio, schema.aspect_ratio.default),
    seconds: Number(body.duration ?? 10),
  };
  const resolution = text(body.resolution, schema.resolution.default).toLowerCase();
  const isValid =
    plan.prompt !== '' &&
    schema.duration.enum.includes(plan.seconds) &&
    schema.aspect_ratio.enum.includes(plan.ratio) &&
    // Forms that predate the capability document name a pixel size.
    (schema.resolution.enum.includes(resolution) || /^\d+x\d+$/.test(resolution));
  if (!isValid) throw new Refusal('omniParameters');
  return videoOrder(state, modelId, plan);
}
