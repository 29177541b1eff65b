/*
 * Builds the path and body for three kinds of pictures: collages of detail pages, fast main images
 * and white backgrounds. Each builder first passes the request to `rejectGpt25OnLegacyRoute`, then
 * works out its fields, refuses local reference pictures through `uploadedUrls` and ends in
 * `dedicated`, which strips forbidden fields. The collage comes back as one picture that the
 * client cuts, whereas the fast route asks for separate pictures.
 */
import { UserRefusal } from '../errors/customerMessage';
import { wireBusinessMode } from '../values/businessMode';
import { motherPixelSizeForGrid } from '../values/collage';
import { contentFieldText, recordText } from '../values/fieldText';
import { looksLikeLocalReference } from '../values/localReferences';
import { normalizePixelSize, parsePixelSize, tierPixelSize } from '../values/pixelSizes';
import { asPlainObject, type PlainRecord } from '../values/records';
import { ensureDetailMotherPrompt } from './collagePrompts';
import { filledFields } from './filledFields';
import { stripForbiddenFields } from './forbiddenFields';
import { paramValue } from './formFields';
import { productHintOf } from './legacyImagePrompts';
import { type LegacySubmission, WHITE_BACKGROUND_PATH } from './legacySubmission';
import {
  normalizeLegacyImageModel,
  numberField,
  promptOf,
  rejectGpt25OnLegacyRoute,
  stampModelFields,
  tilePixelSize,
} from './requestFields';
import { withoutFields } from './withoutFields';

// Three kinds of pictures have a route of their own on the service.

/** A collage of detail pages. */
export function detailCollageSubmission(request: PlainRecord): LegacySubmission {
  rejectGpt25OnLegacyRoute(request);
  const model = normalizeLegacyImageModel(request.model) || 'image_gpt';
  const params = stampModelFields(asPlainObject(request.params), model);
  // Zero or a negative number becomes 1, so the grid has at least one tile.
  const rows = Math.max(1, numberField(params, 'slice_rows'));
  const cols = Math.max(1, numberField(params, 'slice_cols'));
  // The tile ratio in the params wins over the ratio of the request. Spaces are removed, so "3 :
  // 4" is sent as "3:4" in every ratio field.
  const ratio = (
    recordText(params, ['tile_ratio']) || recordText(request, ['aspectRatio', 'aspect_ratio'], '3:4')
  ).replace(/\s+/g, '');
  // The first source that yields a size wins: what the request states, then a size worked out from
  // the grid, and the tile size only as the last resort.
  const size =
    normalizePixelSize(request.size) ||
    normalizePixelSize(request.resolution) ||
    motherPixelSizeForGrid(cols, rows, ratio) ||
    tilePixelSize(ratio, params);
  // The prompt knows only grids of 6 and 9 tiles. 3 x 3 gives 9, 2 x 3 gives 6, and a request
  // without a grid, which counts as 1 x 1, is also described as 6.
  const prompt = ensureDetailMotherPrompt(promptOf(request), {
    productHint: productHintOf(params),
    detailCount: rows * cols >= 9 ? 9 : 6,
    outputRatio: ratio,
  });
  // The derived fields come after `...params`, so they replace stale values of the same name from
  // the form. The two output counts fill in for each other when one is missing, while
  // `server_output_count` stays 1 because the service draws a single collage.
  return dedicated('/client/generation/detail/submit', {
    model,
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'detail',
    task_type: 'detail_collage',
    output_count: 1,
    client_request_id: request.client_request_id,
    prompt,
    user_requirements: prompt,
    size,
    resolution: size,
    aspect_ratio: ratio,
    aspectRatio: ratio,
    urls: uploadedUrls(request),
    params: {
      ...params,
      slice_rows: rows,
      slice_cols: cols,
      tile_ratio: ratio,
      tile_aspect_ratio: ratio,
      mother_size: size,
      display_output_count: params.display_output_count || params.legacy_output_count,
      legacy_output_count: params.legacy_output_count || params.display_output_count,
      server_output_count: 1,
      client_result_flow: 'collage_then_client_slice',
      detail_submit_mode: 'dedicated_collage',
      mother_grid: `${cols}x${rows}`,
      expected_mother_size: size,
    },
  });
}

/** Several separate main images in the fast mode of `image_gpt`. */
export function productMainFastSubmission(request: PlainRecord): LegacySubmission {
  rejectGpt25OnLegacyRoute(request);
  const params = asPlainObject(request.params);
  // Finds the form fields whose name contains 提示词模式 and whose value mentions AI or 智能, so that
  // they can be left out of the params below. A mode field with another value is still sent.
  const automaticModes = Object.keys(params).filter(
    (name) => name.includes('提示词模式') && /AI|智能/.test(contentFieldText(params[name])),
  );
  const count = Math.max(1, numberField(request, 'output_count'));
  const ratio = recordText(request, ['aspectRatio', 'aspect_ratio']) || paramValue(params, '输出比例', '1:1');
  // Depends on the ratio alone; a size or resolution in the request is not read. For 3:4 it is
  // 1536x2048, which makes `target_width` 1536 and `target_height` 2048.
  const size = tierPixelSize(ratio, '2K');
  // The quality fields of the form are removed and the derived size, ratio and count are written
  // over the rest, so the params can't contradict the top level of the body.
  return dedicated('/client/generation/product-main-fast/submit', {
    model: 'image_gpt',
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'product_main_fast',
    task_type: 'product_main_fast',
    output_count: count,
    client_request_id: request.client_request_id,
    ...filledFields({
      prompt: promptOf(request),
      user_requirements: recordText(request, ['user_requirements', 'userRequirements']),
    }),
    size,
    resolution: size,
    aspect_ratio: ratio,
    aspectRatio: ratio,
    urls: uploadedUrls(request),
    params: {
      ...withoutFields(params, ['quality', 'output_quality', 'image_quality', ...automaticModes]),
      aspect_ratio: ratio,
      aspectRatio: ratio,
      resolution: size,
      output_resolution: size,
      resolved_size: size,
      target_size: size,
      target_resolution: size,
      target_width: parsePixelSize(size)?.width,
      target_height: parsePixelSize(size)?.height,
      product_main_gpt_mode: 'fast',
      product_main_submit_mode: 'fast_dedicated',
      client_result_flow: 'direct_multi_output',
      direct_output_count: count,
      output_count: count,
    },
  });
}

/** A white background by `image_gpt`. */
export function whiteBgGptSubmission(request: PlainRecord): LegacySubmission {
  rejectGpt25OnLegacyRoute(request);
  // Neither size, ratio nor params are passed on; a new form field for white backgrounds has to be
  // added here by name.
  return dedicated(WHITE_BACKGROUND_PATH, {
    model: 'image_gpt',
    business_mode: wireBusinessMode(request.business_mode),
    workspace: 'white_bg',
    output_count: 1,
    client_request_id: request.client_request_id,
    ...filledFields({ prompt: promptOf(request), product_type: request.product_type }),
    urls: uploadedUrls(request),
  });
}

/** The service can't use a local picture as reference, yet would charge the full price. */
function uploadedUrls(request: PlainRecord): unknown[] {
  // Anything but an array counts as no reference pictures and is not refused.
  const urls: unknown[] = Array.isArray(request.urls) ? request.urls : [];
  // One local picture among several refuses the whole request. The builders call this while they
  // assemble the body, so nothing is returned for sending.
  if (urls.some((url) => looksLikeLocalReference(contentFieldText(url)))) {
    throw new UserRefusal('参考图片尚未上传完成，请稍后再生成');
  }
  return urls;
}

/**
 * Stripping comes last, on the finished body, because the builders copy form params into it that
 * they have not picked one by one.
 */
const dedicated = (path: string, body: PlainRecord): LegacySubmission => ({
  path,
  body: stripForbiddenFields(body),
  isStrict: false,
  canAskForAdmission: false,
});
