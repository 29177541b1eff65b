import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { buildDetailMotherPrompt } from '../../../contracts/legacy/collagePrompts';
import { wireBusinessMode } from '../../../contracts/values/businessMode';
import { imageModelAspectRatio } from '../../../contracts/values/imageModels';
import type { PlainRecord } from '../../../contracts/values/records';
import { fileBaseName } from '../../../contracts/values/safeFilePart';
import type { RegenerateRequest } from '../../tasks/records/GenerationTask';
import { ANY_FILE, requestKey, withFileKeys } from '../../tasks/records/requestKey';
import type { SavedTemplate } from '../../templates/store/SavedTemplate';
import { type BatchForm, usesVessa35 } from './BatchForm';
import { batchLineBody } from './batchLineBody';
import type { LineUrls } from './createLineUploads';
import { type BatchLine, planBatchLines } from './planBatchLines';

export interface KeyedLine {
  line: BatchLine;
  /** In the form's plan, from 0. */
  place: number;
  key: string;
}

/** One collage that the client cuts into nine. Templates don't apply to Vessa 3.5. */
function collageBody(
  { businessMode, draft }: BatchForm,
  { file }: BatchLine,
  id: string,
  { main, model, scene }: LineUrls,
): PlainRecord {
  const { imageRatio: ratio, imageResolution: resolution } = draft;
  const fields = {
    model: 'image_gpt_2_5',
    business_mode: wireBusinessMode(businessMode),
    workspace: 'detail',
    task_type: 'detail_collage',
    client_request_id: id,
    prompt: buildDetailMotherPrompt({
      productHint: fileBaseName(file.name),
      detailCount: 9,
      outputRatio: ratio,
    }),
    output_count: 1,
    aspect_ratio: ratio,
    aspectRatio: imageModelAspectRatio('image_gpt_2_5', ratio, resolution),
    resolution,
    image_refs: [main, ...model, ...scene].map((url) => ({ role: 'reference_image', url })),
    params: {
      client_result_flow: 'collage_then_client_slice',
      slice_cols: 3,
      slice_rows: 3,
      display_output_count: 9,
      tile_ratio: ratio,
    },
  };
  return { ...buildGenerationV2Body(fields, 'quote') };
}

/** The request of one line, on the route of its model. `templates` are all ticked ones. */
export function batchLineRequest(
  form: BatchForm,
  templates: readonly SavedTemplate[],
  line: BatchLine,
  id: string,
  urls: LineUrls,
): RegenerateRequest {
  if (usesVessa35(form)) return { submitMethod: 'generation-v2', payload: collageBody(form, line, id, urls) };
  const isDetailRoute = form.kind === 'detail' && form.draft.imageModel === 'image_gpt';
  const payload = batchLineBody(form, templates, line, id, urls);
  return { submitMethod: isDetailRoute ? 'detail' : 'generation', payload };
}

/** The form's lines, each with the `requestKey` of its request. `templates` are all ticked ones. */
export function keyedBatchLines(form: BatchForm, templates: readonly SavedTemplate[]): KeyedLine[] {
  const lines = planBatchLines(form, templates);
  const keys = lineKeys(form, templates, lines);
  return lines.map((line, place) => ({ line, place, key: keys[place] ?? '' }));
}

const anyPhoto = new File([], '商品');
export const anyFile: LineUrls = { main: ANY_FILE, model: [], scene: [] };

/** Two equal scripts ask for two videos, a photo chosen twice for one. */
function lineKeys(
  form: BatchForm,
  templates: readonly SavedTemplate[],
  lines: readonly BatchLine[],
): string[] {
  // Lines with the same template differ only in their files.
  const known = new Map<SavedTemplate | string, string>();
  const keys = lines.map((line) => {
    const { file, modelFiles, sceneFiles, template, script } = line;
    const make = (id: string) => batchLineRequest(form, templates, { ...line, file: anyPhoto }, id, anyFile);
    const key = known.get(template ?? script) ?? requestKey(make);
    known.set(template ?? script, key);
    return withFileKeys(key, [[file], modelFiles, sceneFiles]);
  });
  if (form.kind === 'detail') return keys;
  return keys.map((key, place) => {
    const earlier = keys.slice(0, place).filter((other) => other === key).length;
    return earlier > 0 ? `${key}#${earlier + 1}` : key;
  });
}
