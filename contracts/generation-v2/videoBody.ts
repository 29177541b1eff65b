/*
 * Turns a loose record into the body of a `video_minimax_h3` request, filling in defaults and
 * refusing values outside the limits. `videoBody` runs its checks in a fixed order and stops at
 * the first that throws, so that one decides the message the user reads. `mode` affects the
 * request id and the quote fingerprint. The three material lists are read one by one and then
 * judged together, because the rules on frames span all of them.
 */
import { UserRefusal } from '../errors/customerMessage';
import type { PlainRecord } from '../values/records';
import {
  COMMON_KEYS,
  type CommonBody,
  checkPlace,
  checkPrompt,
  checkRequestId,
  type GenerationV2BodyMode,
} from './commonBodyFields';
import { type GenerationV2Reference, integer, isGiven, isQuoteFingerprint, refs } from './fieldChecks';

export interface GenerationV2VideoBody extends CommonBody {
  model: 'video_minimax_h3';
  /** Only in a body that is submitted. */
  quote_fingerprint?: string;
  duration: number;
  resolution: string;
  ratio: string;
  image_refs: GenerationV2Reference[];
  video_refs: GenerationV2Reference[];
  audio_refs: GenerationV2Reference[];
}

const VIDEO_KEYS = [...COMMON_KEYS, 'duration', 'resolution', 'ratio', 'video_refs', 'audio_refs'];

const VIDEO_RATIOS = ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16'];

export function videoBody(input: PlainRecord, mode: GenerationV2BodyMode): GenerationV2VideoBody {
  const place = checkPlace(input, VIDEO_KEYS, ['video']);
  const prompt = checkPrompt(input);
  const requestId = checkRequestId(input, mode);
  const fingerprint = checkFingerprint(input, mode);
  // The range runs from 1 to 1, so a missing or null count becomes 1 and any other count is
  // refused.
  const outputCount = integer(input.output_count ?? 1, 1, 1, '输出张数');
  const duration = integer(input.duration ?? 5, 4, 15, '视频时长');
  const resolution = input.resolution ?? '2K';
  if (resolution !== '768P' && resolution !== '2K') throw new UserRefusal('H3 清晰度仅支持 768P 或 2K');
  // A ratio of another type equals no entry and is refused; null counts as missing and gives
  // `adaptive`.
  const ratio = VIDEO_RATIOS.find((known) => known === (input.ratio ?? 'adaptive'));
  if (ratio === undefined) throw new UserRefusal('H3 画面比例不受支持');
  const materials = {
    image_refs: refs(input.image_refs, ['first_frame', 'last_frame', 'reference_image']),
    video_refs: refs(input.video_refs, ['reference_video']),
    audio_refs: refs(input.audio_refs, ['reference_audio']),
  };
  checkMaterials(Object.values(materials).flat());
  return {
    model: 'video_minimax_h3',
    ...place,
    ...requestId,
    ...prompt,
    output_count: outputCount,
    ...fingerprint,
    duration,
    resolution,
    ratio,
    ...materials,
  };
}

/** The fingerprint ties a submitted video to the price the user saw. */
function checkFingerprint(input: PlainRecord, mode: GenerationV2BodyMode): { quote_fingerprint?: string } {
  const fingerprint = input.quote_fingerprint;
  if (mode !== 'submit' && !isGiven(input, 'quote_fingerprint')) return {};
  if (!isQuoteFingerprint(fingerprint)) {
    throw new UserRefusal('服务器报价校验尚未完成，请重新点击生成或继续原请求');
  }
  // Outside submit, a given fingerprint must still be well formed, yet it stays out of the body.
  return mode === 'submit' ? { quote_fingerprint: fingerprint } : {};
}

function checkMaterials(materials: GenerationV2Reference[]): void {
  const count = (role: string) => materials.filter((material) => material.role === role).length;
  const frames = count('first_frame') + count('last_frame');
  const isWithinLimits =
    count('first_frame') <= 1 &&
    count('last_frame') <= 1 &&
    count('reference_image') <= 9 &&
    count('reference_video') <= 3 &&
    count('reference_audio') <= 3;
  if (!isWithinLimits) throw new UserRefusal('H3 素材数量超过当前支持范围');
  // Frames must be the sole materials: a first and a last frame give 2 materials for 2 frames and
  // pass, while one added audio gives 3 > 2 and is refused.
  if (frames > 0 && materials.length > frames) {
    throw new UserRefusal('首尾帧不能与参考图片、视频或音频混用');
  }
}
