import type { CanvasEditorState } from '../../../contracts/canvas/CanvasDocument';

/** What the user asks a node to generate. */
export interface CanvasGenerationForm {
  /** The key of a model route. */
  model: string;
  prompt: string;
  prompt_text: string;
  ratio: string;
  resolution: string;
  format: string;
  count: number;
  image_refs: { id: string }[];
  /** Schema fields by their name without "params.", and `duration_seconds`, `generate_audio` and `quality`. */
  params: Record<string, unknown>;
}

export function formFromEditorState(state: CanvasEditorState, prompt: string): CanvasGenerationForm {
  const { duration_seconds, generate_audio, quality } = state;
  const common = Object.entries({ duration_seconds, generate_audio, quality });
  return {
    model: state.logical_model_key ?? '',
    prompt,
    prompt_text: prompt,
    ratio: state.aspect_ratio ?? '',
    resolution: state.resolution ?? '',
    format: '',
    count: state.generate_count ?? 1,
    image_refs: [],
    params: {
      ...state.params,
      ...state.video_fields,
      ...Object.fromEntries(common.filter(([, value]) => value !== undefined)),
    },
  };
}
