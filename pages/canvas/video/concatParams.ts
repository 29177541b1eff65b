import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isHttpUrlWithHost } from '../../../contracts/values/addresses';
import { isVideoNode } from '../document/canvasNodes';

export interface ConcatClip {
  source_node_id: string;
  start_seconds?: number | undefined;
  /** The end of the video when absent. */
  end_seconds?: number | undefined;
}

export interface ConcatParams {
  clips: ConcatClip[];
  transition_seconds?: number | undefined;
}

export const MIN_CLIPS = 2;
export const MAX_CLIPS = 8;

export const isConcatNode = (node: CanvasNode | undefined): boolean =>
  node?.editor_state.canvas_derivative_spec?.action === 'video_concat';

export function videoSeconds(node: CanvasNode | undefined): number | undefined {
  const seconds = node?.current_payload?.attributes?.duration_seconds;
  return typeof seconds === 'number' && Number.isFinite(seconds) && seconds >= 0 ? seconds : undefined;
}

export const usableConcatVideos = (nodes: readonly CanvasNode[]): CanvasNode[] =>
  nodes.filter((node) => {
    const payload = node.current_payload;
    if (!payload || !isVideoNode(node)) return false;
    const kinds = [payload.type, payload.media_type, payload.asset_type];
    return (
      !kinds.some((kind) => ['audio', 'image', 'markdown'].includes(String(kind))) &&
      !/^(audio|image|text)\//i.test(payload.mime_type ?? '') &&
      [payload.download_url, payload.preview_url].some(isHttpUrlWithHost)
    );
  });

function checkedSeconds(value: number | undefined, label: string): number | undefined {
  if (value === undefined || (Number.isFinite(value) && value >= 0)) return value;
  throw new UserRefusal(`${label}必须是非负有限数字`);
}

/** Answers the clip's length; NaN when only the service knows it. */
function checkClip(
  clip: ConcatClip,
  name: string,
  source: CanvasNode | undefined,
  transition: number,
): number {
  if (!source) throw new UserRefusal('所选视频素材已不可用，请重新选择');
  const duration = videoSeconds(source) ?? Number.NaN;
  const start = checkedSeconds(clip.start_seconds, `${name} 开始时间`) ?? 0;
  const givenEnd = checkedSeconds(clip.end_seconds, `${name} 结束时间`);
  const end = givenEnd ?? duration;
  if (givenEnd !== undefined && end <= start) throw new UserRefusal(`${name} 结束时间必须大于开始时间`);
  if (start >= duration || end > duration) throw new UserRefusal(`${name} 超出视频时长`);
  if (transition > 0 && transition >= (end - start) / 2)
    throw new UserRefusal(`转场必须小于${name} 时长的一半`);
  return end - start;
}

/** Throws the text of the first rule that the parameters break. */
export function validateConcatParams(
  { clips, transition_seconds }: ConcatParams,
  nodes: readonly CanvasNode[],
): void {
  if (clips.length < MIN_CLIPS || clips.length > MAX_CLIPS) throw new UserRefusal('请选择 2–8 个视频片段');
  const transition = checkedSeconds(transition_seconds, '转场时长') ?? 0;
  if (transition > 2) throw new UserRefusal('转场时长必须在 0–2 秒之间');
  const videos = new Map(usableConcatVideos(nodes).map((node) => [node.id, node]));
  const total = clips
    .map((clip, index) => checkClip(clip, `片段 ${index + 1}`, videos.get(clip.source_node_id), transition))
    .reduce((sum, length) => sum + length);
  if (total - transition * (clips.length - 1) > 180) throw new UserRefusal('拼接总时长不能超过 180 秒');
}
