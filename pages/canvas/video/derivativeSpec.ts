import type {
  CanvasDerivativeSpec,
  CanvasEditorState,
  CanvasNode,
  CanvasNodeType,
} from '../../../contracts/canvas/CanvasDocument';
import { surroundings } from '../../base/surroundings';
import { placesBeside } from '../document/placesBeside';

export type DerivativeParams = Record<string, unknown>;

const GAP_TO_SOURCE = 120;

const DERIVED_NODES: Record<string, [CanvasNodeType, string]> = {
  video_shot_clips: ['video', '镜头拆分'],
  video_audio_separate: ['video', '分离音轨'],
  video_trim: ['video', '视频裁剪'],
  video_crop: ['video', '画面裁剪'],
  video_frame_capture: ['image', '取帧'],
};

const STRATEGY_TITLES: Record<string, string> = {
  core_keyframes: '关键帧',
  edit_cuts: '剪辑切点',
  complete_shots: '完整镜头',
};

const countUpTo = (value: unknown, fallback: number, most: number): number =>
  Math.min(most, Math.max(1, Number(value) || fallback));

function keyframeParams(params: DerivativeParams) {
  const split_strategy = String(params.split_strategy || 'per_second');
  const hasOneGrid = ['edit_cuts', 'complete_shots'].includes(split_strategy);
  return {
    max_keyframes: split_strategy === 'complete_shots' ? 60 : countUpTo(params.max_keyframes, 30, 30),
    split_strategy,
    max_grid_images: hasOneGrid ? 1 : countUpTo(params.max_grid_images, 1, 8),
    include_timestamps: Boolean(params.include_timestamps),
  };
}

/** The nodes that an action makes from a video. All of them carry the same request. */
export function planDerivedNodes(
  source: CanvasNode,
  action: string,
  params: DerivativeParams,
  nodes: readonly CanvasNode[],
) {
  const grid = action === 'video_keyframe_grid' ? keyframeParams(params) : null;
  const [type, title]: [CanvasNodeType, string] = grid
    ? ['image', `分镜-${STRATEGY_TITLES[grid.split_strategy] ?? '逐秒拆分'}`]
    : (DERIVED_NODES[action] ?? ['markdown', '脚本拆解']);
  const spec: CanvasDerivativeSpec = {
    action,
    output: { node_type: type, replace_mode: 'replace_current' },
    params: grid ?? params,
    source_node_id: source.id,
    source_version_policy: 'latest',
    target_role: 'primary',
    schema_version: 1,
  };
  const editor_state = {
    canvas_derivative_spec: spec,
    ...(action === 'video_shot_clips' && { shot_split_source_version: source.current_version }),
  };
  const count = grid?.max_grid_images ?? 1;
  const id = surroundings.randomUuid();
  return placesBeside(source, GAP_TO_SOURCE, count, nodes).map((position, index) => {
    const place = count > 1 && { canvas_derivative_set: { id, index } };
    return { type, position, fields: { title, editor_state: { ...editor_state, ...place } } };
  });
}

/** The state of a derived node, with its sources renamed; the same object when none of them is. */
export function withSourceIds(
  state: CanvasEditorState,
  currentId: (id: string) => string,
): CanvasEditorState {
  const text = JSON.stringify(state.canvas_derivative_spec ?? null);
  const spec = JSON.parse(text, (name, value) =>
    name === 'source_node_id' && typeof value === 'string' ? currentId(value) : value,
  );
  return JSON.stringify(spec) === text ? state : { ...state, canvas_derivative_spec: spec };
}

/** A split of an older version of the video never counts. */
export const findRunningShotSplit = (
  nodes: readonly CanvasNode[],
  video: CanvasNode,
  isWorking: (nodeId: string) => boolean,
): CanvasNode | undefined =>
  nodes.find(
    ({ id, editor_state: { canvas_derivative_spec: spec, shot_split_source_version: version } }) =>
      spec?.action === 'video_shot_clips' &&
      spec.source_node_id === video.id &&
      (typeof version !== 'number' || version === video.current_version) &&
      isWorking(id),
  );
