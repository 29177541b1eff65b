import type { SetReferenceRole, UnnumberedReference } from '../../../contracts/ecommerce-set/setReferences';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { hasHttpScheme } from '../../../contracts/values/addresses';
import { recordText } from '../../../contracts/values/fieldText';
import { safeFilePart } from '../../../contracts/values/safeFilePart';
import { resultImageBlob } from '../../api/browserImages';
import { uploadedUrlFromResponse } from '../../api/taskReply';
import { compressImageWithinLimit } from '../../api/uploads/compressImage';
import { type UploadClient, uploadAssetFile } from '../../api/uploads/uploadAssetFile';
import { fetchUploadConfigCached, readUploadConfig } from '../../api/uploads/uploadConfig';
import { surroundings } from '../../base/surroundings';
import { type LocalAssetItem, readLocalAssetAsFile, readSavedMediaAsFile } from '../../library/localAssets';
import { fileAddress } from '../../tasks/records/requestKey';
import { filesAccepted, IMAGE_FILE_TYPES } from '../../ui/acceptedImageFiles';
import { originalOf } from '../records/setRecords';

type UploadedImage = Pick<UnnumberedReference, 'asset_id' | 'image_id' | 'url' | 'preview_url'>;

const serviceIds = (source: unknown, assetNames: readonly string[]) => ({
  asset_id: recordText(source, assetNames) || undefined,
  image_id: recordText(source, ['image_id', 'imageId']) || undefined,
});

function uploadedAssetRef(reply: unknown): UploadedImage {
  const ids = serviceIds(reply, ['asset_id', 'assetId', 'id']);
  const url = uploadedUrlFromResponse(null, reply);
  if (!url || !(ids.asset_id || ids.image_id)) {
    throw new UserRefusal('上传完成但服务端未返回可用素材 ID，请联系管理员检查上传接口');
  }
  return { ...ids, url, preview_url: url };
}

export async function uploadReferenceImage(
  api: UploadClient,
  file: File,
  role: SetReferenceRole,
): Promise<UploadedImage> {
  const config = await fetchUploadConfigCached(api);
  const image = await compressImageWithinLimit(file, readUploadConfig(config).maxBytes ?? 0);
  return uploadedAssetRef(
    await uploadAssetFile(api, image, role === 'product' ? 'product' : 'reference', { config }),
  );
}

/** The library also lists the results of tasks, and holds no copy of them: each is a saved file, or still the service's. */
async function readLibraryImage(asset: LocalAssetItem): Promise<File> {
  const { name, url, filePath } = asset;
  if (filePath) return readLocalAssetAsFile(asset);
  const isSaved = url.startsWith('orvx-local://');
  const saved = isSaved && (await readSavedMediaAsFile({ url, name, kind: 'image' }).catch(() => null));
  if (saved) return saved;
  const bytes = await resultImageBlob(originalOf(url));
  const ending = bytes.type.replace('image/', '');
  return new File([bytes], `${safeFilePart(name)}.${ending}`, { type: bytes.type });
}

async function uploadLibraryImage(api: UploadClient, asset: LocalAssetItem, role: SetReferenceRole) {
  const file = await readLibraryImage(asset).catch(() => {
    throw new UserRefusal(`「${asset.name}」无法读取本地素材，请重新本地上传`);
  });
  if (filesAccepted([file], IMAGE_FILE_TYPES).length === 0)
    throw new UserRefusal(`「${asset.name}」不是支持的图片格式`);
  const uploaded = await uploadReferenceImage(api, file, role);
  if (!uploaded.asset_id || !hasHttpScheme(uploaded.url)) {
    throw new UserRefusal(`「${asset.name}」上传未完成，请重试`);
  }
  return uploaded;
}

/** Results have no size, and those of a page can all have one name. A renewed address has another query. */
export const libraryFileAddress = ({
  filePath,
  originalFileName,
  name,
  url,
  size,
  mimeType,
  lastModified = 0,
}: LocalAssetItem) =>
  fileAddress({
    name: filePath ? originalFileName || name : url.replace(/\?.*$/, ''),
    size,
    type: mimeType,
    lastModified,
  });

/** An asset that the service already has is used without uploading it again. */
export async function libraryReference(
  api: UploadClient,
  asset: LocalAssetItem,
  role: SetReferenceRole,
): Promise<UnnumberedReference> {
  const known = serviceIds(asset.metadata, ['asset_id', 'assetId']);
  const url = asset.url || asset.previewUrl;
  const image =
    known.asset_id && hasHttpScheme(url)
      ? { ...known, url, preview_url: hasHttpScheme(asset.previewUrl) ? asset.previewUrl : url }
      : await uploadLibraryImage(api, asset, role);
  return {
    ...image,
    id: surroundings.randomUuid(),
    role,
    fileName: asset.originalFileName || asset.name,
    file: libraryFileAddress(asset),
    source: 'library',
    thumbnailUrl: asset.thumbnailUrl || image.preview_url,
  };
}
