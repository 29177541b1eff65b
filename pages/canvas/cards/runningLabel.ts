import type { CanvasNode, CanvasRun } from '../../../contracts/canvas/CanvasDocument';

const LABELS_BY_ACTION: Record<string, string> = {
  video_script_breakdown: '正在分析视频并生成脚本…',
  video_keyframe_grid: '正在抽帧…',
  video_shot_clips: '正在按镜头拆分视频…',
  video_trim: '正在处理视频…',
  video_audio_separate: '正在处理视频…',
};

/** What a card says while its node runs. Without a run, the service has not named one yet. */
export function runningLabel(node: CanvasNode, run: CanvasRun | undefined): string {
  if (!run) return LABELS_BY_ACTION[node.editor_state.canvas_derivative_spec?.action ?? ''] ?? '正在提交…';
  if (run.run_kind === 'derivative') return '正在处理视频…';
  return node.type === 'video' ? '正在生成视频…' : '正在生成图片…';
}
