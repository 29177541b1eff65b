import type { SignedInCall } from '../http/Call';
import { text } from '../http/read';
import { Refusal } from '../http/refusals';
import { omniCapability } from './videoCapabilities';
import { videoOrder } from './videoOrder';

export const isOmni = (modelId: string): boolean =>
  modelId === 'video_google_omni' || modelId === 'video_omni';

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
