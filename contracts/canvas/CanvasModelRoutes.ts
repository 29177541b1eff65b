export interface CanvasWorkflow {
  /** "poster" for one output, "multi_image" for several. */
  id: string;
  available?: boolean;
  resolution_options?: {
    resolution: string;
    available?: boolean;
    /** Ratio to pixel size; an empty size is not offered. */
    aspect_ratio_sizes?: Record<string, string | null>;
  }[];
}

export interface CanvasModelLimits {
  max_generate_count?: number | string;
  duration_seconds?: unknown[] | { min?: number; max?: number; fixed?: number };
  max_reference_images?: number | null;
  max_image_count?: number | null;
  max_reference_videos?: number | null;
  max_video_count?: number | null;
  quality_options?: unknown[];
  qualities?: unknown[];
}

/** What a node may ask of one model. Video models with a `field_schema` describe their own fields. */
export interface CanvasModelRoute {
  key: string;
  display_name: string;
  enabled?: boolean;
  model_revision?: number;
  workflows?: CanvasWorkflow[];
  resolutions?: unknown[];
  sizes?: unknown[];
  aspect_ratios?: unknown[];
  field_schema?: Record<string, { type?: string; default?: unknown; label?: string }>;
  enum_options?: Record<string, unknown[]>;
  limits?: CanvasModelLimits;
  request_fields?: string[];
  required_fields?: string[];
  /** "reference_video": the result is as long as its reference video. */
  duration_source?: string;
  points_per_second?: number;
  charge_rule?: string;
}

export type CanvasModelCategory = 'text' | 'image' | 'video' | 'vision';

export type CanvasDerivativeActions = Record<string, { available?: boolean; reason?: string }>;

export type CanvasModelRoutes = Partial<Record<CanvasModelCategory, { models: CanvasModelRoute[] }>> & {
  derivatives?: { actions?: CanvasDerivativeActions };
};
