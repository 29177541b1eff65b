import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isVideoNode } from '../document/canvasNodes';

export function hasTextSource(sources: readonly CanvasNode[]): boolean {
  return sources.some(
    ({ type, current_payload: payload, editor_state: state }) =>
      type === 'markdown' && Boolean(payload?.markdown?.trim() || state.current_markdown?.trim()),
  );
}

export function requirePrompt(prompt: string, sources: readonly CanvasNode[]): void {
  if (!prompt.trim() && !hasTextSource(sources)) throw new UserRefusal('请先填写生成指令或连接文字节点');
}

/** The length of the first video among the sources, when it is known. */
export function referenceVideoDuration(sources: readonly CanvasNode[]): number | undefined {
  const payload = sources.find(isVideoNode)?.current_payload;
  const seconds = Number(payload?.duration_seconds ?? payload?.attributes?.duration_seconds);
  return Number.isFinite(seconds) && seconds > 0 ? seconds : undefined;
}
