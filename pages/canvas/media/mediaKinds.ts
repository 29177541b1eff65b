import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isAudioNode } from '../document/canvasNodes';
import type { MediaKind } from './uploadCanvasMedia';

const WRONG_KIND: Record<MediaKind, string> = {
  image: '图片节点仅支持上传图片文件',
  video: '视频节点仅支持上传视频文件',
  audio: '音频节点仅支持上传音频文件',
};

export function expectedMediaKind(node: CanvasNode): MediaKind {
  if (node.type !== 'video') return 'image';
  return isAudioNode(node) ? 'audio' : 'video';
}

function fileKind({ type, name }: File): MediaKind | null {
  if (type === '' || type === 'application/octet-stream')
    return /\.(mp4|mov|webm|m4v)$/i.test(name) ? 'video' : 'image';
  return (['image', 'video', 'audio'] as const).find((kind) => type.startsWith(`${kind}/`)) ?? null;
}

/** Refuses a file that the card could not show, before it replaces the card's content. An audio card plays videos too. */
export function acceptedMediaKind(node: CanvasNode, file: File): MediaKind {
  const expected = expectedMediaKind(node);
  const kind = fileKind(file);
  if (kind === expected || (expected === 'audio' && kind === 'video')) return kind;
  throw new UserRefusal(WRONG_KIND[expected]);
}
