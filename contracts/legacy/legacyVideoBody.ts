/*
 * Turns a video request into one of three bodies. The flag capability_driven in the params decides
 * first: without it the plain body is built, which repeats prompt and pictures under several
 * names. With it, client_no_video_input_spec chooses between a body that merges all pictures into
 * one address list and one that passes the page's fields on under their own names. The three share
 * the helpers for output count, requirements and frames where they need them.
 */
import { UserRefusal } from '../errors/customerMessage';
import { hasHttpScheme } from '../values/addresses';
import { wireBusinessMode } from '../values/businessMode';
import { recordText, textList } from '../values/fieldText';
import { asPlainObject, type PlainRecord } from '../values/records';
import { normalizeImageRefs } from './assetReferences';
import { filledFields } from './filledFields';
import { stripForbiddenFields } from './forbiddenFields';
import { numberField, parseBooleanFlag, promptOf } from './requestFields';
import { withoutFields } from './withoutFields';

/** The names under which pages and service have called a first or last frame. */
const FRAME_FIELDS = [
  ...['last_frame_url', 'last_frame', 'lastFrameUrl'],
  ...['first_frame', 'first_frame_image', 'first_frame_url', 'first_frame_asset', 'first_frame_asset_id'],
  ...['first_frame_image_id', 'first_frame_id', 'firstFrame', 'firstFrameImage', 'firstFrameUrl'],
  ...['firstFrameAssetId', 'firstFrameImageId', 'image_url'],
];

/** The body of a video request on the legacy route. */
export function legacyVideoBody(request: PlainRecord): PlainRecord {
  // Here model_id is looked at before model, the reverse of the order in legacySubmission.
  const model = recordText(request, ['model_id', 'model']);
  if (!model) throw new UserRefusal('请先选择视频模型');
  const params = asPlainObject(request.params);
  // A missing or unreadable flag means false. The texts "on" and "1" switch it on, but the number
  // 1 doesn't, since parseBooleanFlag reads only booleans and texts.
  if (!parseBooleanFlag(params.capability_driven, false)) return plainVideoBody(request, params, model);
  // Some models take no description of their input: only the addresses of the pictures.
  return request.client_no_video_input_spec === true
    ? addressesOnlyVideoBody(request, params, model)
    : capabilityVideoBody(request, stripForbiddenFields(withoutFields(params, ['capability_driven'])), model);
}

/**
 * A missing, unreadable, zero or negative count becomes 1: "3" gives 3, "x" gives 0 and then 1.
 * There is no upper limit here.
 */
const outputCount = (request: PlainRecord): number => Math.max(1, numberField(request, 'output_count'));

/**
 * The prompt comes last here and first in promptOf, so a request with both texts keeps them apart,
 * and one with a single text uses it for both.
 */
const requirementsOf = (request: PlainRecord): string =>
  recordText(request, ['user_requirements', 'userRequirements', 'prompt']);

const framesOf = (request: PlainRecord): PlainRecord =>
  filledFields(Object.fromEntries(FRAME_FIELDS.map((name) => [name, request[name]])));

function addressesOnlyVideoBody(request: PlainRecord, params: PlainRecord, model: string): PlainRecord {
  const refs = normalizeImageRefs(request.image_refs).map(({ url }) => url);
  // The order decides the order of the result: listed addresses, then refs, then frames.
  // Flattening lets a field hold one address or a list, and the Set below keeps the first place of
  // a repeated one: urls [b], images a, image_url b gives [b, a].
  const named = [request.urls, request.image_urls, request.images, refs, Object.values(framesOf(request))];
  // The count is fixed at 1 whatever the request says. A watermark setting passes only as a real
  // boolean; the text "true" is left out.
  return {
    model_id: model,
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'video',
    output_count: 1,
    client_request_id: request.client_request_id,
    ...filledFields({
      prompt: promptOf(request),
      duration: request.duration,
      aspect_ratio: request.aspect_ratio || request.aspectRatio,
      resolution: request.resolution,
      image_urls: [...new Set(textList(named.flat()).filter(hasHttpScheme))],
      watermark: typeof params.watermark === 'boolean' ? params.watermark : undefined,
    }),
  };
}

function capabilityVideoBody(request: PlainRecord, params: PlainRecord, model: string): PlainRecord {
  const prompt = promptOf(request);
  // The model goes out under the field that the page filled, with model_id preferred when both
  // are.
  return {
    [request.model_id ? 'model_id' : 'model']: model,
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'video',
    output_count: outputCount(request),
    client_request_id: request.client_request_id,
    ...filledFields({
      prompt,
      prompt_text: recordText(request, ['prompt_text'], prompt),
      user_requirements: requirementsOf(request),
      urls: request.urls,
      image_urls: request.image_urls,
      images: request.images,
      image_refs: normalizeImageRefs(request.image_refs),
      ...framesOf(request),
      duration: request.duration,
      aspect_ratio: request.aspect_ratio,
      aspectRatio: request.aspectRatio,
      ratio: request.ratio,
      resolution: request.resolution,
      params,
    }),
  };
}

function plainVideoBody(request: PlainRecord, params: PlainRecord, model: string): PlainRecord {
  const prompt = promptOf(request);
  const requirements = requirementsOf(request);
  const refs = normalizeImageRefs(request.image_refs);
  // An empty list in image_urls still wins over a filled images, because ?? passes over null and
  // undefined only.
  const images = request.image_urls ?? request.images ?? request.urls ?? [];
  const listed = textList([images].flat());
  const firstFrame = request.firstFrameUrl || listed[0];
  // Texts already in the params win over those of the request, but image_refs are taken from the
  // request. These values are merged only when there is a prompt; otherwise the params go out as
  // they came.
  const promptParams = {
    prompt: params.prompt || prompt,
    prompt_text: params.prompt_text || request.prompt_text || prompt,
    image_refs: refs,
    user_requirements: params.user_requirements || requirements,
    video_prompt: params.video_prompt || prompt,
  };
  // Both image_urls and images carry the same value, even when it is empty, so they stay outside
  // filledFields. The duration "5" becomes 5, while "auto" reads as 0 and is therefore sent
  // unchanged. Without named frames, pictures [a, b, c] give first frame a and last frame c; a
  // single picture gives no last frame.
  return {
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'video',
    output_count: outputCount(request),
    client_request_id: request.client_request_id,
    ...filledFields({
      prompt,
      prompt_text: request.prompt_text,
      image_refs: refs,
      user_requirements: requirements,
      model: model === 'video_omni_human' ? 'video_omni' : model,
      params: prompt ? { ...params, ...filledFields(promptParams) } : params,
      duration: numberField(request, 'duration') || request.duration,
      aspect_ratio: request.aspect_ratio,
      aspectRatio: request.aspectRatio,
      resolution: request.resolution,
    }),
    image_urls: images,
    images,
    ...filledFields({
      firstFrameUrl: firstFrame,
      image_url: firstFrame && (request.image_url || firstFrame),
      lastFrameUrl: request.lastFrameUrl || (listed.length > 1 ? listed.at(-1) : ''),
      urls: request.urls,
    }),
  };
}
