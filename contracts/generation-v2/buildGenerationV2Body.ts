import { UserRefusal } from '../errors/customerMessage';
import { imageModelAspectRatio, imageModelRatioOptions, validateGpt25PixelSize } from '../values/imageModels';
import { isSizeTier, type SizeTier } from '../values/pixelSizes';
import { type PlainRecord, record } from '../values/records';
import {
  allowedKeys,
  assetUrl,
  type GenerationV2Reference,
  integer,
  isGiven,
  isQuoteFingerprint,
  refs,
} from './fieldChecks';
import { imageWorkflow, imageWorkflowKeys } from './imageWorkflow';

interface CommonBody {
  business_mode: 'domestic' | 'cross';
  workspace: string;
  client_request_id?: string;
  prompt?: string;
  output_count: number;
}

export interface GenerationV2ImageBody extends CommonBody {
  model: 'image_gpt_2_5';
  aspect_ratio: string;
  /** The pixel size registered for the ratio at the tier. */
  aspectRatio: string;
  resolution: SizeTier;
  image_refs?: GenerationV2Reference[];
  /** The fields of the workflow. */
  [field: string]: unknown;
}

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

/**
 * The one request that is quoted and submitted. Two requests are the same when their JSON texts are, so the
 * order of keys is part of the contract, and building again from a body gives the same body.
 */
export type GenerationV2Body = GenerationV2ImageBody | GenerationV2VideoBody;

/** A quote needs no request id, and never carries the fingerprint of another quote. */
export type GenerationV2BodyMode = 'quote' | 'submit';

const COMMON_KEYS = [
  ...['model', 'business_mode', 'workspace', 'client_request_id'],
  ...['prompt', 'output_count', 'quote_fingerprint', 'image_refs'],
];
const IMAGE_KEYS = [
  ...COMMON_KEYS,
  ...['aspect_ratio', 'aspectRatio', 'resolution', 'urls', 'task_type', 'params'],
  ...imageWorkflowKeys,
];
const VIDEO_KEYS = [...COMMON_KEYS, 'duration', 'resolution', 'ratio', 'video_refs', 'audio_refs'];

const imageWorkspaces: readonly unknown[] = [
  ...['poster', 'multi_image', 'product_main', 'detail'],
  ...['white_bg', 'image', 'buyer_show'],
];
const videoWorkspaces: readonly unknown[] = ['video'];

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

function checkPlace(input: PlainRecord, keys: readonly string[], workspaces: readonly unknown[]) {
  allowedKeys(input, keys);
  const { business_mode: businessMode, workspace } = input;
  if (businessMode !== 'domestic' && businessMode !== 'cross') {
    throw new UserRefusal('业务模式必须为 domestic 或 cross');
  }
  if (typeof workspace !== 'string' || !workspaces.includes(workspace)) {
    throw new UserRefusal('当前模型不支持此工作区');
  }
  return { business_mode: businessMode, workspace } as const;
}

/** The prompt as a field of the body; none when the request may do without. */
function checkPrompt({ prompt }: PlainRecord, isOptional = false): { prompt?: string } {
  if (prompt === undefined && isOptional) return {};
  if (typeof prompt === 'string' && (isOptional || prompt.trim() !== '')) return { prompt: prompt.trim() };
  throw new UserRefusal('请填写有效生成提示词');
}

/** The id is what recovers a paid request later, so it stays exactly as given. */
function checkRequestId(input: PlainRecord, mode: GenerationV2BodyMode): { client_request_id?: string } {
  const id = input.client_request_id;
  if (mode !== 'submit' && !isGiven(input, 'client_request_id')) return {};
  if (typeof id === 'string' && id.trim() !== '' && id.length <= 120) return { client_request_id: id };
  throw new UserRefusal('client_request_id 请求标识必须为 1–120 字符');
}

function imageBody(input: PlainRecord, mode: GenerationV2BodyMode): GenerationV2ImageBody {
  const place = checkPlace(input, IMAGE_KEYS, imageWorkspaces);
  // The service writes the prompts of these two itself.
  const isWithoutPrompt = input.task_type === 'sku_image' || input.task_type === 'ecommerce_set';
  const prompt = checkPrompt(input, isWithoutPrompt || input.task_type === 'hot_clone_image');
  const requestId = checkRequestId(input, mode);
  if (isGiven(input, 'output_count') && !Number.isInteger(input.output_count)) {
    throw new UserRefusal('图片输出张数必须为整数');
  }
  const outputCount = integer(input.output_count ?? 1, 1, 12, '输出张数');
  const canvas = imageCanvas(input);
  const workflow = imageWorkflow(input, outputCount);
  const isOrdinary = !DEDICATED_TASKS.includes(input.task_type);
  return {
    model: 'image_gpt_2_5',
    ...place,
    ...requestId,
    ...(isWithoutPrompt ? {} : prompt),
    output_count: outputCount,
    ...canvas,
    ...(isOrdinary && { image_refs: imageReferences(input) }),
    ...workflow,
  };
}

/** These name their pictures in fields of their own. */
const DEDICATED_TASKS: readonly unknown[] = ['sku_image', 'ecommerce_set', 'hot_clone_image', 'buyer_show'];

/** The tier, the ratio and the one pixel size that belongs to both. */
function imageCanvas(input: PlainRecord) {
  const { workspace, aspectRatio: size } = input;
  const tier = input.resolution ?? (workspace === 'buyer_show' ? '4K' : '1K');
  if (!isSizeTier(tier)) throw new UserRefusal('Vessa3.5 仅支持登记的 1K、2K、4K 档位');
  const hasSize = isGiven(input, 'aspectRatio');
  if (hasSize && !validateGpt25PixelSize(size, tier)) {
    throw new UserRefusal('Vessa3.5 仅支持所选档位登记的像素尺寸');
  }
  const sizeOf = (ratio: string) => imageModelAspectRatio('image_gpt_2_5', ratio, tier);
  const ratioOfSize = imageModelRatioOptions('image_gpt_2_5', tier).find(
    ({ value }) => sizeOf(value) === size,
  );
  const ratio = input.aspect_ratio ?? ratioOfSize?.value ?? '1:1';
  const registered = typeof ratio === 'string' ? sizeOf(ratio) : '';
  if (registered === '' || (hasSize && registered !== size)) {
    throw new UserRefusal('图片逻辑比例与登记像素尺寸不一致');
  }
  if (workspace === 'white_bg' && ratio !== '1:1') throw new UserRefusal('白底工作流仅支持 1:1 画布');
  return { aspect_ratio: String(ratio), aspectRatio: registered, resolution: tier };
}

function imageReferences(input: PlainRecord): GenerationV2Reference[] {
  const references = refs(input.image_refs, ['reference_image']);
  if (!isGiven(input, 'urls')) return references;
  if (isGiven(input, 'image_refs')) throw new UserRefusal('image_refs 与 urls 不能混用');
  const urls = typeof input.urls === 'string' ? input.urls.split(',') : input.urls;
  if (!Array.isArray(urls)) throw new UserRefusal('图片 urls 必须为地址数组或英文逗号字符串');
  return urls.map((url) => ({ role: 'reference_image', url: assetUrl(url) }));
}

const VIDEO_RATIOS = ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16'];

function videoBody(input: PlainRecord, mode: GenerationV2BodyMode): GenerationV2VideoBody {
  const place = checkPlace(input, VIDEO_KEYS, videoWorkspaces);
  const prompt = checkPrompt(input);
  const requestId = checkRequestId(input, mode);
  const fingerprint = checkFingerprint(input, mode);
  const outputCount = integer(input.output_count ?? 1, 1, 1, '输出张数');
  const duration = integer(input.duration ?? 5, 4, 15, '视频时长');
  const resolution = input.resolution ?? '2K';
  if (resolution !== '768P' && resolution !== '2K') throw new UserRefusal('H3 清晰度仅支持 768P 或 2K');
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
  if (frames > 0 && materials.length > frames) {
    throw new UserRefusal('首尾帧不能与参考图片、视频或音频混用');
  }
}
