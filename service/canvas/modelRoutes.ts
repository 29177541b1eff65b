/*
 * Builds the catalogue of models and derivative actions that the canvas offers, and holds the
 * lists against which planRun checks a run's settings. The workflow picture model takes its sizes
 * from the published capabilities, the legacy picture models share fixed lists, and the first
 * video model copies its choices from omniCapability. Because planRun looks up these same tables,
 * an entry changed here changes what a run accepts, not just what is shown.
 */
import { readCapabilities } from '../capabilities/readCapabilities';
import { omniCapability } from '../video/videoCapabilities';
import { derivativeActions } from './planDerivative';

/**
 * The const assertion keeps the literal types, so a tier that planPicture finds in this list is
 * typed as one of the three and not as any string.
 */
export const TIERS = ['1K', '2K', '4K'] as const;
/**
 * For legacy models planPicture looks a ratio up here before it asks canvasFor for a size.
 */
export const LEGACY_RATIOS = ['auto', '1:1', '4:3', '3:4', '4:5', '9:16', '16:9', '3:2', '2:3', '21:9'];

const legacyImageModel = (key: string, name: string) => ({
  key,
  display_name: name,
  enabled: true,
  resolutions: TIERS,
  aspect_ratios: LEGACY_RATIOS,
  limits: { max_generate_count: 1, max_reference_images: 6 },
  request_fields: ['prompt', 'urls', 'size', 'aspect_ratio'],
});

/** Tier, then ratio, to the pixel size. */
export const workflowModelSizes = () => readCapabilities().models[0]?.resolution_aspect_ratio_sizes ?? {};

/**
 * Takes each tier's sizes from the published table on each call; a tier that the table lacks gets
 * undefined, which JSON leaves out.
 */
function workflowModel() {
  const sizes = workflowModelSizes();
  const options = TIERS.map((tier) => ({
    resolution: tier,
    available: true,
    aspect_ratio_sizes: sizes[tier],
  }));
  return {
    key: 'image_gpt_2_5',
    display_name: 'Vessa 3.5',
    enabled: true,
    model_revision: 2,
    workflows: [{ id: 'poster', available: true, resolution_options: options }],
    limits: { max_generate_count: 1, max_reference_images: 9 },
    request_fields: ['prompt', 'image_refs', 'resolution', 'aspect_ratio'],
  };
}

/**
 * Read once, when the module loads.
 */
const { duration, aspect_ratio: ratio, resolution } = omniCapability.field_schema;

/** One model with a field schema and one with fixed route fields. */
export const videoModels = [
  {
    key: omniCapability.model_id,
    display_name: omniCapability.display_name,
    enabled: true,
    points_per_second: omniCapability.points_per_second,
    request_fields: ['prompt', 'duration', 'aspect_ratio', 'resolution'],
    required_fields: ['prompt'],
    field_schema: {
      prompt: { type: 'string' },
      duration: { type: 'integer', default: 10 },
      aspect_ratio: { type: 'string', default: ratio.default },
      resolution: { type: 'string', default: resolution.default },
    },
    enum_options: { duration: duration.enum, aspect_ratio: ratio.enum, resolution: resolution.enum },
    limits: { max_generate_count: 1, max_reference_images: 1, max_reference_videos: 1 },
  },
  {
    key: 'video_standard',
    display_name: '标准视频',
    enabled: true,
    charge_rule: '按 1 点/秒 计费',
    request_fields: ['prompt', 'duration_seconds', 'aspect_ratio', 'resolution'],
    resolutions: ['720p', '1080p'],
    aspect_ratios: ['16:9', '9:16', '4:3', '3:4'],
    limits: { max_generate_count: 1, max_reference_images: 3, duration_seconds: [5, 10] },
  },
];

/**
 * The action list comes from the keys of the table that planDerivative runs, so an action added
 * there appears here too.
 */
export const modelRoutes = () => ({
  image: {
    models: [
      workflowModel(),
      legacyImageModel('image_vessa2_5', 'Vessa2.5'),
      legacyImageModel('image_nanoBanana2_1', 'Vessa2.1'),
    ],
  },
  video: { models: videoModels },
  text: { models: [] },
  vision: { models: [] },
  derivatives: {
    actions: Object.fromEntries(
      Object.keys(derivativeActions).map((action) => [action, { available: true }]),
    ),
  },
});
