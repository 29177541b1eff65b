/**
 * Describes to clients the video models and tools on offer: their fields, allowed values, defaults
 * and price per second. The records are plain constants put together from shared pieces, so a
 * change to a piece reaches each record that spreads or calls it.
 */
export const MOTION_PREFIX = '/client/generation/video-runninghub-motion';

/**
 * Keys written after this spread win: OMNI ends at 0.5 points per second, while the other records
 * keep 1.
 */
const offered = { enabled: true, available: true, points_per_second: 1 };

export const omniCapability = {
  model_id: 'video_google_omni',
  display_name: 'OMNI',
  ...offered,
  points_per_second: 0.5,
  required_fields: ['prompt'],
  field_schema: {
    prompt: {},
    duration: { enum: [4, 6, 8, 10] },
    aspect_ratio: { enum: ['16:9', '9:16'], default: '16:9' },
    resolution: { enum: ['720p', '1080p'], default: '720p' },
    images: { maxItems: 1 },
    video: { maxItems: 1 },
  },
};

/**
 * Jitter and pose use this same object, so a new range or default applies to both.
 */
const strength = { type: 'number', default: 0.5, minimum: 0, maximum: 1, step: 0.1 };

/**
 * Both endpoints grow from `MOTION_PREFIX`, while `{task_id}` stays literal text for the caller to
 * replace.
 */
export const motionCapability = {
  model_id: 'video_runninghub_motion_transfer',
  display_name: '动作迁移',
  ...offered,
  contract_version: 'motion_transfer_v9',
  submit_endpoint: `${MOTION_PREFIX}/submit`,
  query_endpoint: `${MOTION_PREFIX}/tasks/{task_id}`,
  reference_images_free: true,
  max_reference_images: 7,
  strict_increasing_start_times: true,
  field_schema: {
    resolution: { type: 'enum', enum: ['480P', '720P'], default: '480P' },
    quality_mode: { type: 'enum', enum: ['fast', 'quality'], default: 'fast' },
    frame_rate: { type: 'integer', default: 24, minimum: 16, maximum: 30, step: 1 },
    jitter_strength: strength,
    pose_strength: strength,
  },
};

/**
 * The schema is derived from the required names, so the two cannot differ: `['video_url']` gives
 * `{ video_url: { type: 'string' } }`.
 */
const processor = (model: string, name: string, required: string[]) => ({
  model,
  model_id: model,
  display_name: name,
  ...offered,
  required_fields: required,
  field_schema: Object.fromEntries(required.map((field) => [field, { type: 'string' }])),
});

export const upscaleCapability = processor('video_upscale_hd', '视频高清', ['video_url']);
export const replaceCapability = processor('video_replace_person', '视频换人', ['video_url', 'image_url']);
