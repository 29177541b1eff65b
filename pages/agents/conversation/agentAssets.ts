/*
 * Converts asset references between the wire form and the page's own, and decides which files may
 * be uploaded. Incoming entries are filtered and given defaults, whereas an unfit upload is
 * refused with a message.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { recordsIn } from '../../../contracts/values/records';

export type AgentAssetKind = 'image' | 'video';

export interface AgentAssetRef {
  id: string;
  name: string;
  url: string;
  kind: AgentAssetKind;
  role: 'reference' | 'result';
  sourceTaskId?: string;
}

export type WireAssetRef = Omit<AgentAssetRef, 'id'> & { asset_id: string };

export const AGENT_IMAGE_ACCEPT = 'image/png,image/jpeg,image/webp';
export const AGENT_UPLOAD_ACCEPT = `${AGENT_IMAGE_ACCEPT},video/mp4,video/quicktime,video/webm,.m4v`;

export const isHttpsText = (value: unknown): value is string =>
  typeof value === 'string' && /^https:\/\//i.test(value);

/**
 * Entries of another kind or without an https address are dropped. In the rest, a missing id or
 * name becomes empty, and a role other than result becomes reference.
 */
export const normalizeAgentAssets = (wire: unknown): AgentAssetRef[] =>
  recordsIn(wire).flatMap(({ asset_id, name, url, kind, role, sourceTaskId }) =>
    (kind === 'image' || kind === 'video') && isHttpsText(url)
      ? {
          id: String(asset_id ?? ''),
          name: String(name ?? ''),
          url,
          kind,
          role: role === 'result' ? role : 'reference',
          ...(typeof sourceTaskId === 'string' && { sourceTaskId }),
        }
      : [],
  );

export const toWireAssetRef = ({ id, ...asset }: AgentAssetRef): WireAssetRef => ({ asset_id: id, ...asset });

export const uploadKindOf = (kind: AgentAssetKind) => (kind === 'video' ? 'video_reference' : 'product');

const FORMATS = [
  { kind: 'video', type: /^video\/(mp4|quicktime|webm|x-m4v)$/, name: /(^|\.)(mp4|mov|webm|m4v)$/i },
  { kind: 'image', type: /^image\/(png|jpeg|webp)$/, name: /(^|\.)(png|jpe?g|webp)$/i },
] as const;

/**
 * A specific MIME type decides alone, so "a.mp4" typed as text/plain is refused. The extension is
 * consulted only when the type is empty or generic.
 */
export function classifyAgentUpload(file: Pick<File, 'name' | 'type' | 'size'>): AgentAssetKind {
  const type = file.type.toLowerCase();
  const isGeneric = type === '' || type === 'application/octet-stream';
  const kind = FORMATS.find((format) =>
    isGeneric ? format.name.test(file.name) : format.type.test(type),
  )?.kind;
  if (!kind) throw new UserRefusal('请选择 JPG、PNG、WebP 图片或 MP4、MOV、WebM 视频，当前格式不支持');
  // The limits are inclusive: 209,715,200 bytes for a video and 20,971,520 for an image. An empty
  // file does not pass.
  if (file.size > 0 && file.size <= (kind === 'video' ? 200 : 20) * 1024 * 1024) return kind;
  throw new UserRefusal(kind === 'video' ? '请选择 200 MB 以内的视频' : '请选择 20 MB 以内的图片');
}
