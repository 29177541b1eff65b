/*
 * Describes what the published capabilities of a model are expected to say, for one image model in
 * two forms and one video model. Each contract separates fields that may hold more from records
 * that must match exactly, and derives its list of optional fields from its own field schema. The
 * three contracts are built once, when the module loads, and modelContract hands out the same
 * objects on each call, so callers must not change them.
 */
import { gpt25ResolutionAspectRatioSizes } from '../values/imageModels';
import type { GenerationV2ModelId } from './GenerationV2Capabilities';
import {
  GENERATION_V2_QUERY_PATH_TEMPLATE,
  GENERATION_V2_QUOTE_PATH,
  GENERATION_V2_SUBMIT_PATH,
} from './generationV2Paths';
import { ALL_TIERS } from './imageWorkflowSchema';
import { referenceSchema, type SchemaNode } from './schemaNodes';

/** What the service must publish about each model, beside its workflows. */
export interface ModelContract {
  /** These fields must hold these values; records among them may hold more. */
  fields: SchemaNode;
  /** These fields must hold exactly these records. */
  exactFields: SchemaNode;
  /**
   * The keys count as well as the values: sharedFields turns every key but prompt into the
   * expected optional_fields.
   */
  fieldSchema: SchemaNode;
  /** The workspace of each workflow that the model may offer. */
  workspaces: ReadonlyMap<unknown, string>;
}

/**
 * For the image model optional_fields becomes aspect_ratio, aspectRatio, resolution, output_count
 * and image_refs. A field added to the schema is thus expected in this list too.
 */
const sharedFields = (model: GenerationV2ModelId, fieldSchema: SchemaNode): SchemaNode => ({
  model,
  model_id: model,
  submit_path: GENERATION_V2_SUBMIT_PATH,
  quote_path: GENERATION_V2_QUOTE_PATH,
  query_path_template: GENERATION_V2_QUERY_PATH_TEMPLATE,
  required_fields: ['prompt'],
  optional_fields: Object.keys(fieldSchema).filter((name) => name !== 'prompt'),
});

/**
 * Spread both at the top level and inside limits, where a contract expects the same three flags.
 */
const inputs = (image: boolean, video: boolean, audio: boolean) => ({
  supports_image_input: image,
  supports_video_input: video,
  supports_audio_input: audio,
});

/** A model that names its higher tiers must describe all three. */
function imageContract(highResolution: boolean): ModelContract {
  // The slice relies on 1K being the first tier; a flat model is then expected to list ['1K'].
  const tiers = highResolution ? ALL_TIERS : ALL_TIERS.slice(0, 1);
  // aspect_ratio_sizes stays at the 1K sizes even for a tiered model, whose full table goes into
  // resolution_aspect_ratio_sizes.
  const baseSizes = gpt25ResolutionAspectRatioSizes['1K'];
  const references = { max_reference_images: null, reference_limit_source: 'upstream_not_documented' };
  // The maximum of 12 is the widest count of any workflow, that of ecommerce_set; multi_image
  // stops at 10, as the limits below say.
  const fieldSchema = {
    prompt: { type: 'string' },
    aspect_ratio: { type: 'enum', default: '1:1' },
    aspectRatio: { type: 'enum', default: '1024x1024' },
    resolution: { type: 'enum', default: '1K' },
    output_count: { type: 'integer', default: 1, minimum: 1, maximum: 12 },
    image_refs: referenceSchema(['reference_image']),
  };
  // A workspace can't be worked out from the workflow id: hot_clone_image belongs to poster,
  // sku_image to image and ecommerce_set to multi_image. Spreading false adds no key, so a flat
  // contract has no resolution_aspect_ratio_sizes at all.
  return {
    fields: {
      ...sharedFields('image_gpt_2_5', fieldSchema),
      category: 'image_generation',
      ...inputs(true, false, false),
      limits: {
        ...references,
        output_count: { single: 1, multi_image_max: 10, ecommerce_set_max: 12 },
        ...inputs(true, false, false),
      },
      resolutions: tiers,
      default_aspect_ratio: '1:1',
      default_output_count: 1,
      ...references,
    },
    exactFields: {
      enum_options: {
        aspect_ratio: Object.keys(baseSizes),
        aspectRatio: tiers.flatMap((tier) => Object.values(gpt25ResolutionAspectRatioSizes[tier])),
        resolution: tiers,
      },
      aspect_ratio_sizes: baseSizes,
      ...(highResolution && { resolution_aspect_ratio_sizes: gpt25ResolutionAspectRatioSizes }),
    },
    fieldSchema,
    workspaces: new Map([
      ['poster', 'poster'],
      ['multi_image', 'multi_image'],
      ['product_main', 'product_main'],
      ['product_main_fast', 'product_main'],
      ['hot_clone_fast', 'hot_clone_fast'],
      ['hot_clone_image', 'poster'],
      ['detail', 'detail'],
      ['white_bg', 'white_bg'],
      ['sku_image', 'image'],
      ['ecommerce_set', 'multi_image'],
      ['buyer_show', 'buyer_show'],
    ]),
  };
}

function videoContract(): ModelContract {
  // The range of 4 to 15 seconds is stated three times, here, in duration_seconds and as the full
  // list in enum_options; change all three together.
  const fieldSchema = {
    prompt: { type: 'string' },
    resolution: { type: 'enum', default: '2K' },
    output_count: { type: 'integer', default: 1, enum: [1] },
    duration: { type: 'integer', default: 5, minimum: 4, maximum: 15 },
    ratio: { type: 'enum', default: 'adaptive' },
    image_refs: referenceSchema(['first_frame', 'last_frame', 'reference_image']),
    video_refs: referenceSchema(['reference_video']),
    audio_refs: referenceSchema(['reference_audio']),
  };
  // The workspace can be a plain field here because this model has a single workflow, while the
  // image contract leaves it to the map.
  return {
    fields: {
      ...sharedFields('video_minimax_h3', fieldSchema),
      category: 'video_generation',
      ...inputs(true, true, true),
      limits: {
        max_first_frame: 1,
        max_last_frame: 1,
        max_reference_images: 9,
        max_reference_videos: 3,
        max_reference_audios: 3,
        max_video_count: 3,
        max_audio_count: 3,
        duration_seconds: { min: 4, max: 15, integer: true },
        points_per_second: '1.00',
        ...inputs(true, true, true),
        mutually_exclusive_groups: [
          ['first_frame', 'last_frame'],
          ['reference_image', 'reference_video', 'reference_audio'],
        ],
      },
      workspace: 'video',
    },
    exactFields: {
      enum_options: {
        duration: [4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15],
        resolution: ['768P', '2K'],
        ratio: ['adaptive', '21:9', '16:9', '4:3', '1:1', '3:4', '9:16'],
      },
    },
    fieldSchema,
    workspaces: new Map([['video', 'video']]),
  };
}

const flatImageContract = imageContract(false);
const tieredImageContract = imageContract(true);
const minimaxContract = videoContract();

/** Null for a model that the client doesn't know. */
export function modelContract(model: unknown, highResolution: boolean): ModelContract | null {
  // The flag has no effect on the video model. Strict comparison also lets a value that is no
  // string end in null.
  if (model === 'video_minimax_h3') return minimaxContract;
  if (model !== 'image_gpt_2_5') return null;
  return highResolution ? tieredImageContract : flatImageContract;
}
