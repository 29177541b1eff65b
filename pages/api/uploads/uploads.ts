/*
 * Sends a user's files to the service and returns the address of each one. Ordinary files pass the
 * cached upload config, an extension check and the compression step before uploadAssetFile takes
 * them; a `recharge_proof` skips all of that and has its own client call. Both paths end in
 * `uploadedFile`, which turns a reply without an address into a refusal. The first file that fails
 * rejects the whole call, and the addresses of files sent before it are not returned.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { recordText } from '../../../contracts/values/fieldText';
import type { ApiClient } from '../ApiClient';
import { uploadedUrlFromResponse } from '../taskReply';
import { assertReadable } from './assertReadable';
import { compressImageWithinLimit } from './compressImage';
import { type UploadClient, uploadAssetFile, withKnownExtension } from './uploadAssetFile';
import { fetchUploadConfigCached, readUploadConfig, type UploadConfig } from './uploadConfig';
import { mergedReply } from './uploadFailures';

interface UploadedFile {
  url: string;
  assetId?: string;
}

interface UploadOptions {
  /** Send pictures as they are, also large ones. */
  preserveImageBytes?: boolean;
  /**
   * Passed on unchanged to uploadAssetFile. A `recharge_proof` ignores both of these options.
   */
  directUploadTimeoutMs?: number;
}

type FilesClient = UploadClient & Pick<ApiClient, 'uploadRechargeProof'>;

/** Names of the same kinds in other service versions. */
const OTHER_KINDS: Record<string, readonly string[]> = {
  video_reference: ['motion_reference', 'action_reference', 'video', 'reference'],
  ticket_attachment: ['attachment', 'product'],
  reference: ['reference_image', 'video_reference', 'video', 'product'],
  scene: ['product'],
  model: ['product'],
};

const VIDEO_EXTENSIONS = ['.mp4', '.mov', '.webm', '.m4v'];

/** Uploads files one after the other and gives their addresses in order, with their ids on request. */
export function uploadFiles(
  client: FilesClient,
  files: readonly File[],
  kind: string | undefined,
  options: UploadOptions & { includeAssetIds: true },
): Promise<UploadedFile[]>;
export function uploadFiles(
  client: FilesClient,
  files: readonly File[],
  kind?: string,
  options?: UploadOptions,
): Promise<string[]>;
export async function uploadFiles(
  client: FilesClient,
  files: readonly File[],
  kind = 'product',
  options: UploadOptions & { includeAssetIds?: boolean } = {},
): Promise<(string | UploadedFile)[]> {
  const uploaded: UploadedFile[] = [];
  // `withKnownExtension` has run on the whole list before the first upload starts, so
  // `preparedFile` checks the name it left.
  for (const file of files.map(withKnownExtension)) {
    uploaded.push(
      kind === 'recharge_proof'
        ? await uploadProof(client, file)
        : await uploadFile(client, file, kind, options),
    );
  }
  return options.includeAssetIds ? uploaded : uploaded.map(({ url }) => url);
}

async function uploadProof(client: FilesClient, file: File): Promise<UploadedFile> {
  // Awaited first, so a file that is refused here causes no request.
  await assertReadable(file);
  return uploadedFile(await client.uploadRechargeProof(file), '付款凭证上传未返回素材地址，请稍后重试');
}

async function uploadFile(
  client: UploadClient,
  file: File,
  kind: string,
  { preserveImageBytes, directUploadTimeoutMs }: UploadOptions,
): Promise<UploadedFile> {
  const config = await fetchUploadConfigCached(client);
  const prepared = await preparedFile(file, kind, readUploadConfig(config), preserveImageBytes);
  // Further kinds to offer besides `kind` itself: 'scene' gives ['product', 'image'], and
  // 'product', which has no entry above, gives just ['image'].
  const prepareKinds = [...(OTHER_KINDS[kind] ?? []), 'image'];
  const reference = await uploadAssetFile(client, prepared, kind, {
    config,
    prepareKinds,
    directUploadTimeoutMs,
  });
  return uploadedFile(reference, '素材上传完成后未返回素材地址，请稍后重试');
}

/** The file as it may be sent, or a refusal. */
async function preparedFile(
  file: File,
  kind: string,
  config: UploadConfig,
  preserveImageBytes = false,
): Promise<File> {
  // Only the last dot counts, and case doesn't: 'a.b.PNG' gives '.png'. A name without a dot is
  // taken whole, so 'readme' gives '.readme'.
  const extension = `.${file.name.split('.').at(-1)?.toLowerCase()}`;
  const isVideo =
    kind.includes('video') || file.type.startsWith('video/') || VIDEO_EXTENSIONS.includes(extension);
  // The listed video extensions pass even when the config leaves them out.
  const isAllowed =
    config.allowedExtensions.includes(extension) || (isVideo && VIDEO_EXTENSIONS.includes(extension));
  if (!isAllowed) throw new UserRefusal('文件格式不支持，请更换服务端允许的文件后重试');
  // 0 means that the config sets no limit, and the size check below is then skipped.
  const limit = config.maxBytes ?? 0;
  if (!preserveImageBytes) return compressImageWithinLimit(file, isVideo ? 0 : limit);
  // Reached only when the bytes must stay as they are, so a file that is too large is refused
  // instead of compressed. One of exactly `limit` bytes still passes.
  if (limit && file.size > limit) throw new UserRefusal('3D人偶图片超过上传大小限制，请重新制作后重试');
  return file;
}

function uploadedFile(reply: unknown, refusal: string): UploadedFile {
  const url = uploadedUrlFromResponse({}, reply);
  if (!url) throw new UserRefusal(refusal);
  // The id is optional, unlike the address: without one the property is left out and the upload
  // still counts as done.
  const assetId = recordText(mergedReply(reply), ['asset_id', 'assetId']);
  return assetId ? { url, assetId } : { url };
}
