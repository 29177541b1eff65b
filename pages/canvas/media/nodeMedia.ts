import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { hasLogin, parseWebAddress } from '../../../contracts/values/addresses';
import {
  importIntoAssetLibrary,
  type LocalAssetItem,
  readLocalAssetAsFile,
  readPublicMediaAsFile,
  readSavedMediaAsFile,
} from '../../library/localAssets';
import { isVisualNode, nodeDownloadUrl } from '../document/canvasNodes';

export interface MediaContext {
  /** Whether the account, the canvas and the panel that started the operation are still the same. */
  isCurrent(): boolean;
}

interface NamedMedia {
  url: string;
  name: string;
  kind: string;
}

/** A card's picture or video in the form of the asset library. */
export const nodeAssetRecord = (node: CanvasNode): LocalAssetItem | null =>
  isVisualNode(node) ? nodeDownloadRecord(node) : null;

/** The same for a download, which also takes sounds. */
export function nodeDownloadRecord(node: CanvasNode): LocalAssetItem | null {
  const url = nodeDownloadUrl(node);
  if (node.type === 'markdown' || !url) return null;
  const name = node.title || '画布素材';
  const previewUrl = node.current_payload?.preview_url || url;
  return {
    id: node.id,
    type: 'generated_result',
    name,
    originalFileName: node.current_payload?.file_name || name,
    kind: node.type,
    source: 'generated',
    url,
    previewUrl,
    thumbnailUrl: previewUrl,
    mimeType: node.current_payload?.mime_type ?? '',
    size: 0,
    createdAt: node.created_at ?? '',
    taskId: '',
    tags: [],
    favorite: false,
    usageCount: 0,
    metadata: {},
  };
}

export function ensureCurrent(context: MediaContext): void {
  if (!context.isCurrent()) throw new UserRefusal('操作已取消或账号已切换');
}

function visualKind(kind: string): 'image' | 'video' {
  if (kind !== 'image' && kind !== 'video') throw new UserRefusal('仅支持图片和视频资产');
  return kind;
}

/** A card's address comes from the service, so it must never lead to a file on this computer. */
export function checkPublicMedia({ url, name, kind }: NamedMedia) {
  const address = parseWebAddress(url);
  if (!address || hasLogin(address))
    throw new UserRefusal('仅支持公开 http/https 媒体，本地文件请从资产库导入');
  return { url: address.href, name, kind: visualKind(kind) };
}

export async function saveNodeMediaToLibrary(media: NamedMedia, context: MediaContext) {
  ensureCurrent(context);
  const checked = checkPublicMedia(media);
  const { ok, canceled, items, errors } = await importIntoAssetLibrary({
    urls: [checked],
    source: 'generated',
    type: checked.kind === 'video' ? 'video_reference' : 'image_reference',
  });
  ensureCurrent(context);
  if (canceled) throw new UserRefusal('资产保存已取消');
  const [item] = items;
  if (!ok || !item || items.length > 1 || errors.length > 0)
    throw new Error(errors.join('；') || '保存到资产库失败');
  return item;
}

/** For the client's own lists, which also name results by the files they were saved as. */
export async function assetToFile(asset: LocalAssetItem, context: MediaContext): Promise<File> {
  ensureCurrent(context);
  const media = {
    url: asset.url || asset.previewUrl,
    name: asset.originalFileName || asset.name,
    kind: visualKind(asset.kind),
  };
  const read = () => {
    if (asset.filePath) return readLocalAssetAsFile(asset);
    const isSaved = media.url.startsWith('orvx-local://');
    return isSaved ? readSavedMediaAsFile(media) : readPublicMediaAsFile(checkPublicMedia(media));
  };
  const file = await read();
  ensureCurrent(context);
  return file;
}
