/*
 * Builds the request body of one batch line for the legacy routes. The template's payload is
 * normalised and given the line's own product name; from it come the slice layout, the picture
 * size and the prompt. `detailFields` or `videoFields` supplies what is special to the kind, and
 * `batchLineBody` merges that with the shared fields. `templatePrompt` and `vessa30TileSize` use
 * the same helpers without a line, so what they return agrees with what a request would contain.
 */
import {
  gptRequestSizeForSlice,
  legacySliceSpec,
  requestSizeForImageModel,
} from '../../../contracts/legacy/collageRequests';
import { stripForbiddenFields } from '../../../contracts/legacy/forbiddenFields';
import {
  productMainPromptChunksFromValues,
  productPromptModeFromParams,
  promptTextFromPromptParams,
  templateEditableNoteFields,
} from '../../../contracts/legacy/formFields';
import { tileFileSize } from '../../../contracts/values/collage';
import type { PlainRecord } from '../../../contracts/values/records';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { normalizeTemplatePayloadForForm } from '../../templates/store/templateFieldAliases';
import type { BatchForm } from './BatchForm';
import { BATCH_TEMPLATE_CONCURRENCY, type BatchKind } from './BatchKind';
import { batchVideoSize } from './batchVideo';
import type { LineUrls } from './createLineUploads';
import type { BatchLine } from './planBatchLines';

/**
 * Added to the prompt only when a line has model images. It asks to keep the person from those,
 * while product details follow the product photo and the scene follows the scene image.
 */
const MODEL_REFERENCE_SENTENCE =
  '已上传模特图作为人物参考：请以模特图中的人物为主要人物参考，保持人物脸型、发型、五官气质、身形比例、姿态方向和穿搭呈现，不要随机更换模特；商品细节仍以商品图为准，场景仅按场景图参考。';

/** A note is also stored under other names, for forms that have it there. */
function templatePromptChunks(params: PlainRecord): string[] {
  const notes = templateEditableNoteFields.map((name) => params[name]);
  // Copies are recognised by their text, not by a list of names: a `prompt_` field whose value
  // equals one of the notes is dropped. Without this the note would appear in the prompt more than
  // once.
  const isCopy = ([name, text]: [string, unknown]) => name.startsWith('prompt_') && notes.includes(text);
  const own = Object.fromEntries(Object.entries(params).filter((field) => !isCopy(field)));
  return productMainPromptChunksFromValues(promptTextFromPromptParams(own), own);
}

/** A template holds the name of the product that it was saved for. */
const withOwnProduct = (params: PlainRecord, name: string): PlainRecord =>
  Object.fromEntries(
    Object.entries(params).map(([field, value]) => {
      // Matches `product_name` and `productName` in any case. A blank value stays blank, so a
      // template that names no product does not begin to name one.
      const isName =
        /商品名称|product_?name/i.test(field) && typeof value === 'string' && value.trim() !== '';
      return [field, isName ? name : value];
    }),
  );

/** What a template adds to the request for a product of this name. */
const templateParamsFor = (kind: BatchKind, { payload }: SavedTemplate, name: string): PlainRecord =>
  withOwnProduct(normalizeTemplatePayloadForForm(kind, payload), name);

/** The text that a detail page is ordered with under this template. */
export const templatePrompt = (template: SavedTemplate): string =>
  templatePromptChunks(templateParamsFor('detail', template, '（商品图的文件名）')).join('\n\n');

/** How large Vessa3.0 makes a picture with these templates, each of which can have a ratio of its own. */
export function vessa30TileSize(templates: readonly SavedTemplate[]): string {
  // Without a template one empty set of params stands in, which leads to the default layout. The
  // product name is left empty because only sizes are taken from the result.
  const forms = templates.length > 0 ? templates.map((each) => templateParamsFor('detail', each, '')) : [{}];
  const sizes = forms.map((params) => {
    const spec = legacySliceSpec('detail', params);
    // The requested size is that of the whole collage; the columns and the ratio turn it into the
    // size of a single tile.
    return tileFileSize(gptRequestSizeForSlice(spec, spec.tileRatio), spec.cols, spec.tileRatio);
  });
  // Templates with equal sizes collapse into one, in the order of first appearance: default, 9:16,
  // default gives two sizes.
  return [...new Set(sizes)].join(' 或 ');
}

/** The request of one line on the legacy routes. `templates` are all ticked ones. */
export function batchLineBody(
  form: BatchForm,
  templates: readonly SavedTemplate[],
  line: BatchLine,
  id: string,
  urls: LineUrls,
): PlainRecord {
  const { kind, draft } = form;
  const name = fileBaseName(line.file.name);
  // A line without a template starts from empty params, and the layout then falls back to its
  // defaults.
  const templateParams = line.template ? templateParamsFor(kind, line.template, name) : {};
  const spec = legacySliceSpec(kind, templateParams);
  // `params` is taken out so that it can be merged into the shared ones. Left inside `fields`, it
  // would be replaced as a whole by the `params` written further down.
  const { params, ...fields } =
    kind === 'video' ? videoFields(form, line, urls) : detailFields(form, line, urls, templateParams);
  // The filter runs over the finished body, so that fields from a template's payload pass through
  // it too. Within `params` the order matters: template values come first, computed values
  // override them, and those of the kind come last and win.
  return stripForbiddenFields({
    business_mode: form.businessMode,
    workspace: kind,
    output_count: 1,
    client_request_id: id,
    urls: [urls.main, ...urls.model, ...urls.scene],
    ...fields,
    user_requirements: fields.prompt,
    params: {
      ...templateParams,
      template_concurrency: BATCH_TEMPLATE_CONCURRENCY,
      selected_template_count: templates.length,
      selected_template_ids: templates.map((template) => template.id),
      selected_template_names: templates.map((template) => template.name),
      resolution: fields.resolution,
      output_resolution: fields.size,
      display_output_count: String(spec.displayOutputCount),
      legacy_output_count: spec.displayOutputCount,
      server_output_count: 1,
      slice_rows: spec.rows,
      slice_cols: spec.cols,
      tile_ratio: spec.tileRatio,
      single_output: spec.singleOutput,
      client_result_flow: spec.singleOutput ? 'single_output' : 'collage_then_client_slice',
      selected_client_model: draft.imageModel,
      batch_task_type: kind,
      source_filename: line.file.name,
      product_folder_name: name,
      ...params,
    },
  });
}

/**
 * Expects the params that already carry the line's product name, so that layout and prompt match
 * the ones in the shared part of the body.
 */
function detailFields({ draft }: BatchForm, { template }: BatchLine, urls: LineUrls, params: PlainRecord) {
  const { imageModel: model, matchMode } = draft;
  const spec = legacySliceSpec('detail', params);
  // For details the same pixel size also serves as `resolution`; with `image_nanoBanana2` and a
  // ratio of 1:1 it is 4080x4080.
  const size = requestSizeForImageModel(model, spec, spec.tileRatio);
  const chunks = templatePromptChunks(params);
  // Decides both the extra sentence and the `model_reference` fields, so the two appear together
  // or not at all.
  const hasModel = urls.model.length > 0;
  return {
    model,
    size,
    resolution: size,
    aspectRatio: spec.tileRatio,
    ...(model === 'image_gpt' && { quality: 'high' }),
    prompt: [chunks.join('\n\n'), hasModel && MODEL_REFERENCE_SENTENCE].filter(Boolean).join('\n'),
    params: {
      ...(template && {
        active_template_id: template.id,
        active_template_name: template.name,
        active_template_prompt_chunks: chunks,
        active_template_prompt_mode: productPromptModeFromParams(params),
      }),
      match_mode: matchMode,
      ...(hasModel && {
        model_reference_count: urls.model.length,
        model_reference_mode: 'preserve_uploaded_model',
        model_reference_policy: 'preserve_person_appearance_and_pose',
        reference_priority: ['product', 'model', 'scene'],
      }),
      reference_roles: { product: [urls.main], model: urls.model, scene: urls.scene },
    },
  };
}

/**
 * The script is the whole prompt, and the main image is the one reference named in `image_urls`
 * and the roles.
 */
function videoFields({ draft }: BatchForm, { script }: BatchLine, urls: LineUrls) {
  const {
    videoModel: model,
    videoRatio: ratio,
    videoDuration: duration,
    videoResolution: resolution,
  } = draft;
  // Unlike for details, `resolution` stays the tier, such as 720P, and the computed size goes
  // separately into `size` and `video_size`.
  const size = batchVideoSize(resolution, ratio);
  return {
    model,
    size,
    resolution,
    aspectRatio: ratio,
    aspect_ratio: ratio,
    duration,
    image_urls: [urls.main],
    prompt: script,
    params: {
      video_script: script,
      selected_video_model: model,
      selected_video_duration: duration,
      video_duration_display: `${duration}秒`,
      video_resolution_tier: resolution,
      selected_video_resolution: resolution,
      video_size: size,
      reference_roles: { reference: [urls.main] },
    },
  };
}
