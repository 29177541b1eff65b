/*
 * Picks the path, body and reply handling for a request through a chain of checks in which the
 * first match wins. Retired or misrouted models are refused early, SKU pictures and two strictly
 * checked models get their own bodies, and what is left goes to generalSubmission. Refusals are
 * thrown as UserRefusal, so a returned submission has passed the checks of its branch.
 */
import { UserRefusal } from '../errors/customerMessage';
import { recordText } from '../values/fieldText';
import type { PlainRecord } from '../values/records';
import { assertUploadedVideoMaterials } from './assetReferences';
import { stripForbiddenFields } from './forbiddenFields';
import { legacyImageBody } from './legacyImageBody';
import { legacyVideoBody } from './legacyVideoBody';
import { rejectGpt25OnLegacyRoute } from './requestFields';
import { serverWorkspace } from './serverWorkspace';
import { plainImageBody, skuImageBody, vessa21WhiteBackgroundBody } from './strictImageBodies';

const SUBMIT_PATH = '/client/generation/submit';
export const WHITE_BACKGROUND_PATH = '/client/generation/white-bg/submit';

/** A request on the legacy routes, as it is sent. */
export interface LegacySubmission {
  path: string;
  body: PlainRecord;
  /** The reply must pass the full check of a task receipt. */
  isStrict: boolean;
  /** Whether the caller may ask for image admission. */
  canAskForAdmission: boolean;
}

const SKU_MODELS = ['image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5'];

/** Chooses what the service gets for a page's request, or refuses it with the text to show. */
export function legacySubmission(request: PlainRecord): LegacySubmission {
  // Holds a single id, with model looked at before model_id, while asksFor below accepts an exact
  // match in either field.
  const model = recordText(request, ['model', 'model_id']);
  const asksFor = (id: string) => request.model === id || request.model_id === id;
  const isWhiteBackground = serverWorkspace(request.workspace) === 'white_bg';

  refuseRetiredVideoModel(request);
  rejectGpt25OnLegacyRoute(request);
  // Must stand before the plain branches: plainImageBody refuses the workspace "image", so an SKU
  // request for image_vessa2_5 would fail there.
  if (request.workspace === 'image' && request.task_type === 'sku_image' && SKU_MODELS.includes(model)) {
    return strict(SUBMIT_PATH, skuImageBody(request, model));
  }
  // White backgrounds pass by this branch and are caught further down, where another path and body
  // apply.
  if (asksFor('image_nanoBanana2_1') && !isWhiteBackground) {
    return strict(SUBMIT_PATH, plainImageBody(request, 'image_nanoBanana2_1'));
  }
  if (asksFor('image_vessa2_5')) {
    return strict(
      isWhiteBackground ? WHITE_BACKGROUND_PATH : SUBMIT_PATH,
      plainImageBody(request, 'image_vessa2_5'),
    );
  }
  if (asksFor('image_vessa3_1')) {
    throw new UserRefusal('Vessa 3.1 已下架，请选择Vessa 3.5（支持 4K）。');
  }
  if (model === 'image_nanoBanana2_1') {
    return strict(WHITE_BACKGROUND_PATH, vessa21WhiteBackgroundBody(request));
  }
  if (asksFor('video_minimax_h3')) {
    throw new UserRefusal('MiniMax H3 必须使用已验证的服务端能力合同提交');
  }
  return generalSubmission(request);
}

/**
 * Looks at each field separately, so the retired id is found in model_id even when model names
 * something else. Upper and lower case count alike.
 */
function refuseRetiredVideoModel(request: PlainRecord): void {
  const models = [recordText(request, ['model']), recordText(request, ['model_id'])];
  if (models.some((model) => model.toLowerCase() === 'video_grok_imagine')) {
    throw new UserRefusal('该视频模型已下线，请选择其他模型');
  }
}

const strict = (path: string, body: PlainRecord): LegacySubmission => ({
  path,
  body,
  isStrict: true,
  canAskForAdmission: false,
});

function generalSubmission(request: PlainRecord): LegacySubmission {
  const isVideo = request.workspace === 'video';
  if (isVideo) assertUploadedVideoMaterials(request);
  // Stripping comes after building, so fields that a builder copied from the request are covered
  // too.
  const body = stripForbiddenFields(isVideo ? legacyVideoBody(request) : legacyImageBody(request));
  return {
    path: SUBMIT_PATH,
    body,
    isStrict: false,
    canAskForAdmission: !isVideo && isAdmissible(request, body),
  };
}

/**
 * For GPT the request itself must say image_gpt: a missing model_id agrees, but "gpt2" there
 * doesn't, although it is an older name of the same model.
 */
function isAdmissible(request: PlainRecord, body: PlainRecord): boolean {
  if (body.model === 'image_nanoBanana2') {
    return body.workspace === 'multi_image' || body.workspace === 'poster';
  }
  const asksForGptOnly = request.model === 'image_gpt' && (request.model_id ?? 'image_gpt') === 'image_gpt';
  return asksForGptOnly && body.workspace === 'poster' && body.output_count === 1;
}
