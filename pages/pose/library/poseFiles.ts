/*
 * Checks pose images before upload and after download. A photo to upload is judged by its declared
 * type and size, while downloaded bytes are judged by what they hold. Problems end in a
 * UserRefusal, except that checkPoseReferenceFile returns the text, so a form can show it without
 * catching.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  hasPngSignature,
  POSE_PHOTO_MAX_BYTES,
  POSE_PHOTO_TYPES,
  type PoseUploadReceipt,
  pngColourType,
} from '../../../contracts/pose/poseAssets';

/** Why a photo can't be uploaded as a pose; empty when it can. */
export function checkPoseReferenceFile({ type, size }: Pick<File, 'type' | 'size'>): string {
  if (!POSE_PHOTO_TYPES.includes(type)) return '参考图仅支持 JPEG、PNG、AVIF';
  if (!Number.isInteger(size) || size < 1) return '参考图文件为空或大小无效';
  // A file of exactly the limit passes.
  return size > POSE_PHOTO_MAX_BYTES ? '参考图不能超过 20 MiB' : '';
}

export async function uploadPoseOriginal(
  file: File,
  uploadAsset: (kind: 'reference', file: File) => Promise<PoseUploadReceipt>,
): Promise<{ referenceAssetId: string }> {
  const problem = checkPoseReferenceFile(file);
  if (problem) throw new UserRefusal(problem);
  const receipt = await uploadAsset('reference', file);
  // The size has to match the file sent, so a receipt for a partial upload or another file is
  // refused.
  if (!receipt?.assetId || receipt.kind !== 'reference' || receipt.size !== file.size) {
    throw new UserRefusal('姿势原图上传回执无效');
  }
  return { referenceAssetId: receipt.assetId };
}

export type DownloadPoseAsset = (request: { assetId: string }) => Promise<Uint8Array>;

/** Reads one of the account's private photos. */
export async function downloadFinalOriginal(
  assetId: string,
  downloadAsset: DownloadPoseAsset,
  maxBytes = POSE_PHOTO_MAX_BYTES,
): Promise<Uint8Array<ArrayBuffer>> {
  if (!assetId.trim()) throw new UserRefusal('最终原图资产 ID 无效');
  // Typed unknown because the bytes are checked at run time, whatever the download's type
  // promises.
  let bytes: unknown;
  try {
    bytes = await downloadAsset({ assetId });
  } catch (cause) {
    throw new UserRefusal('最终原图读取失败，请检查私有存储连接', { cause });
  }
  if (!(bytes instanceof Uint8Array) || bytes.length === 0)
    throw new UserRefusal('最终原图为空或读取回执无效');
  if (bytes.length > maxBytes) throw new UserRefusal('最终原图过大，无法进行端侧深度转换');
  // Copies into a buffer of its own, which the return type demands and which later changes to the
  // source can't reach.
  return new Uint8Array(bytes);
}

/**
 * Goes by the leading bytes. Input that is too short matches none of the formats and is refused.
 */
export function sniffImageMime(bytes: Uint8Array): string {
  if (hasPngSignature(bytes)) return 'image/png';
  if (bytes[0] === 255 && bytes[1] === 216 && bytes[2] === 255) return 'image/jpeg';
  // Bytes 4 to 11 hold the type and main brand of the first box, so an AVIF file with another main
  // brand isn't recognised.
  if (String.fromCharCode(...bytes.subarray(4, 12)) === 'ftypavif') return 'image/avif';
  throw new UserRefusal('云参考图格式无法预览，请重新选择或上传参考图');
}

export function assertMannequinPng(bytes: unknown, transparent: boolean): asserts bytes is Uint8Array {
  // The instance check must come first, as the others read the bytes. A colour type that can't be
  // read counts as 0, which neither list allows; plain greyscale is 0 as well and is refused too.
  const isValid =
    bytes instanceof Uint8Array &&
    bytes.length <= POSE_PHOTO_MAX_BYTES &&
    hasPngSignature(bytes) &&
    (transparent ? [6] : [2, 4, 6]).includes(pngColourType(bytes) ?? 0);
  if (!isValid) throw new UserRefusal('姿势人偶图片格式无效，请刷新后重试');
}
