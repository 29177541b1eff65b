import { UserRefusal } from '../errors/customerMessage';
import { record } from '../values/records';
import type { GenerationV2BodyMode } from './commonBodyFields';
import { type GenerationV2ImageBody, imageBody } from './imageBody';
import { type GenerationV2VideoBody, videoBody } from './videoBody';

/**
 * The one request that is quoted and submitted. Two requests are the same when their JSON texts are, so the
 * order of keys is part of the contract, and building again from a body gives the same body.
 */
export type GenerationV2Body = GenerationV2ImageBody | GenerationV2VideoBody;

export function buildGenerationV2Body(
  payload: unknown,
  mode: GenerationV2BodyMode = 'submit',
): GenerationV2Body {
  const input = record(payload);
  if (input?.model === 'image_gpt_2_5') return imageBody(input, mode);
  if (input?.model === 'video_minimax_h3') return videoBody(input, mode);
  throw new UserRefusal('请选择支持专用接口的图片或视频模型');
}

/** The text that is sent. The record that callers keep never holds the revision. */
export function serializeGenerationV2Body(body: GenerationV2Body): string {
  return JSON.stringify(body.model === 'image_gpt_2_5' ? { ...body, required_model_revision: 2 } : body);
}
