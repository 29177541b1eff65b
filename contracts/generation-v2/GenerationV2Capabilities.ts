import type { SizeTier } from '../values/pixelSizes';

/** The document in which the service describes its models, as far as the client reads it. */
export interface GenerationV2Capabilities {
  success: true;
  contract_version: number;
  models: GenerationV2ModelCapability[];
}

export type GenerationV2ModelId = 'image_gpt_2_5' | 'video_minimax_h3';

export interface GenerationV2ModelCapability extends Availability {
  model: GenerationV2ModelId;
  model_id: GenerationV2ModelId;
  display_name: string;
  workflows: GenerationV2WorkflowCapability[];
  [field: string]: unknown;
}

export interface GenerationV2WorkflowCapability extends Availability {
  id: string;
  workspace: string;
  /** Only image workflows have the schema and the lists that follow from it. */
  input_schema?: Record<string, unknown>;
  input_modes?: string[];
  resolution_options?: GenerationV2TierCapability[];
  [field: string]: unknown;
}

export interface GenerationV2TierCapability extends Availability {
  resolution: SizeTier;
  aspect_ratio_sizes: Record<string, string>;
  unavailable_aspect_ratios: string[];
}

export interface Availability {
  available: boolean;
  /** Null only when available. */
  disabled_reason: string | null;
}
