import type { CanvasNodePayload } from '../../../contracts/canvas/CanvasDocument';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isHttpUrlWithHost } from '../../../contracts/values/addresses';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { assertReadable } from '../../api/uploads/assertReadable';
import { withKnownExtension } from '../../api/uploads/uploadAssetFile';
import { readVideoDuration } from '../../video/readVideoDuration';

export type MediaKind = 'image' | 'video' | 'audio';

export interface UploadedMedia {
  url: string;
  /** Empty when the service named none. */
  assetId: string;
  /** Only for videos. */
  durationSeconds?: number;
}

const contentTypeOf = (file: File): string => file.type || 'application/octet-stream';

/** Uploads a file unchanged, straight to the service's storage. Each step is tried once. */
export async function uploadCanvasMedia(
  apiClient: ApiClient,
  chosen: File,
  isCurrent: () => boolean,
  kind: MediaKind | 'reference' = 'reference',
): Promise<UploadedMedia> {
  function ensureWanted(): void {
    if (!isCurrent()) throw new UserRefusal('账号或画布已切换，本次上传已停止');
  }
  async function step<Result>(work: () => Promise<Result>): Promise<Result> {
    ensureWanted();
    const result = await work();
    ensureWanted();
    return result;
  }

  const file = withKnownExtension(chosen);
  await step(() => assertReadable(file));
  const durationSeconds = kind === 'video' ? await step(() => readVideoDuration(file)) : undefined;
  const { name, size } = file;
  const type = contentTypeOf(file);
  const slot = await step(() =>
    apiClient.prepareUpload({
      filename: name,
      fileName: name,
      kind,
      contentType: type,
      content_type: type,
      size,
    }),
  );
  const uploadUrl = recordText(slot, ['uploadUrl', 'upload_url']);
  const objectKey = recordText(slot, ['objectKey', 'object_key']);
  const uploadId = recordText(slot, ['uploadId', 'upload_id']);
  if (!isHttpUrlWithHost(uploadUrl) || !objectKey)
    throw new UserRefusal('服务端未返回完整的直传凭据，请重新上传');

  const headers = { ...asPlainObject(asPlainObject(slot).headers) };
  if (!Object.keys(headers).some((header) => header.toLowerCase() === 'content-type'))
    headers['Content-Type'] = recordText(slot, ['contentType', 'content_type'], type);
  await step(() => apiClient.uploadToOss(uploadUrl, file, headers));

  const ids = uploadId ? { uploadId, upload_id: uploadId } : {};
  const reply = asPlainObject(
    await step(() => apiClient.completeUpload({ objectKey, object_key: objectKey, ...ids })),
  );
  const asset = { ...reply, ...asPlainObject(reply.data) };
  const url = recordText(asset, ['url', 'asset_url', 'assetUrl', 'public_url', 'publicUrl']);
  if (!isHttpUrlWithHost(url)) throw new UserRefusal('参考图上传未返回可用云端地址');
  return { url, assetId: recordText(asset, ['asset_id', 'assetId']), durationSeconds };
}

/** The content of a node that shows an uploaded file. Audio is stored in a video node. */
export function uploadedPayload(file: File, upload: UploadedMedia, kind: MediaKind): CanvasNodePayload {
  const type = kind === 'image' ? 'image' : 'video';
  return {
    type,
    asset_type: type,
    media_type: kind,
    preview_url: upload.url,
    download_url: upload.url,
    asset_id: upload.assetId || undefined,
    duration_seconds: upload.durationSeconds,
    file_name: file.name,
    mime_type: contentTypeOf(file),
  };
}
