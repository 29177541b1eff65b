import type { SizeTier } from '../values/pixelSizes';

/**
 * The document in which the service describes its models, as far as the client reads it. Models that have been
 * checked are frozen: change a copy.
 */
export interface GenerationV2Capabilities {
  readonly success: true;
  readonly contract_version: number;
  readonly models: readonly GenerationV2ModelCapability[];
}

export type GenerationV2ModelId = 'image_gpt_2_5' | 'video_minimax_h3';

export interface GenerationV2ModelCapability extends Availability {
  readonly model: GenerationV2ModelId;
  readonly model_id: GenerationV2ModelId;
  readonly display_name: string;
  readonly workflows: readonly GenerationV2WorkflowCapability[];
  readonly [field: string]: unknown;
}

export interface GenerationV2WorkflowCapability extends Availability {
  readonly id: string;
  readonly workspace: string;
  /** Only image workflows have the schema and the lists that follow from it. */
  readonly input_schema?: Readonly<Record<string, unknown>>;
  readonly input_modes?: readonly string[];
  readonly resolution_options?: readonly GenerationV2TierCapability[];
  readonly [field: string]: unknown;
}

export interface GenerationV2TierCapability extends Availability {
  readonly resolution: SizeTier;
  readonly aspect_ratio_sizes: Readonly<Record<string, string>>;
  readonly unavailable_aspect_ratios: readonly string[];
}

export interface Availability {
  readonly available: boolean;
  /** Null only when available. */
  readonly disabled_reason: string | null;
}
