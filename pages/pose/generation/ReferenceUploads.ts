/*
 * Uploads the reference pictures of a batch and tells the caller which receipt belongs to which
 * item key. Items that are the same picture in the same kind of role are first merged into one
 * group, and each group is then served from the cache or uploaded. The cache lives as long as the
 * instance and is shared by its batches, so `forget` must run when the stored receipts can no
 * longer be relied on.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { assertUsableReferenceUrl, signedUrlExpiry } from '../../../contracts/pose/poseReferences';
import type { ApiClient } from '../../api/ApiClient';
import { uploadFiles } from '../../api/uploads/uploads';
import { isWithin } from '../../base/isWithin';
import { runWithConcurrency } from '../../base/runWithConcurrency';
import { sha256Hex } from '../../base/sha256Hex';
import { surroundings } from '../../base/surroundings';
import { type LocalAssetItem, readLocalAssetAsFile } from '../../library/localAssets';

export interface UploadReceipt {
  url: string;
  assetId?: string;
}

/** A library picture, or the mannequin of the pose with this key. */
export type ReferenceUploadItem = {
  /**
   * Names the item in the returned map, and should differ between items of a batch because a
   * repeated key keeps only the last entry.
   */
  key: string;
  kind: 'reference' | 'product';
  source: LocalAssetItem | File;
};

/**
 * Age limit of a cached receipt, counted from its upload: 30 minutes.
 */
const REUSED_FOR_MS = 30 * 60_000;
/**
 * Time a signed URL must still have left to be reused: 5 minutes. One that expires in 4 minutes is
 * replaced by a new upload, even if it was uploaded a moment ago.
 */
const VALID_FOR_MS = 5 * 60_000;
const MAX_CACHED = 256;

export const uploadReference = async (
  api: ApiClient,
  file: File,
  kind: string,
  preserveImageBytes: boolean,
): Promise<UploadReceipt> =>
  (
    await uploadFiles(api, [file], kind, {
      includeAssetIds: true,
      preserveImageBytes,
      directUploadTimeoutMs: 30_000,
    })
  )[0] ?? { url: '' };

/** Equal for items that are the same picture in the same kind of role. */
const groupKey = ({ key, kind, source }: ReferenceUploadItem): string =>
  source instanceof File
    ? key
    : JSON.stringify([kind, source.id, source.hash ?? source.updatedAt ?? source.createdAt, source.size]);

/** The service may replace a mannequin under the same pose key, so its bytes count. */
const referenceUploadCacheKey = async (item: ReferenceUploadItem): Promise<string> =>
  groupKey(item) + (item.source instanceof File ? await sha256Hex(await item.source.arrayBuffer()) : '');

/** Uploads each reference of a batch once, and reuses the recent uploads of earlier batches. */
export class ReferenceUploads {
  private readonly api: ApiClient;
  private readonly cache = new Map<string, { receipt: UploadReceipt; uploadedAt: number }>();

  constructor(api: ApiClient) {
    this.api = api;
  }

  /** Call after a refusal: the service may no longer have the files. */
  forget(): void {
    this.cache.clear();
  }

  async uploadPoseGenerationReferences(
    items: readonly ReferenceUploadItem[],
    requireAssetIds: boolean,
    assertCurrent: () => void,
    onProgress: (done: number, total: number) => void,
  ) {
    // For equal group keys the last item stands for the group. The totals reported to `onProgress`
    // therefore count distinct pictures: 5 items with 2 alike give a total of 4.
    const groups = new Map(items.map((item) => [groupKey(item), item]));
    const receipts = new Map<string, UploadReceipt>();
    onProgress(0, groups.size);
    await runWithConcurrency(
      [...groups],
      async ([key, item]) => {
        receipts.set(key, await this.uploadOne(item, requireAssetIds));
        onProgress(receipts.size, groups.size);
      },
      { concurrency: 6, assertCurrent },
    );
    // Goes back from groups to items, so items that share a picture get the same receipt object
    // under their own keys.
    return new Map(items.map((item) => [item.key, receipts.get(groupKey(item))]));
  }

  private async uploadOne(item: ReferenceUploadItem, requireAssetIds: boolean): Promise<UploadReceipt> {
    const { kind, source } = item;
    const cacheKey = await referenceUploadCacheKey(item);
    // An asset id matters only when the caller requires one. A receipt cached without an id can
    // serve a later batch that doesn't need it, but not one that does.
    const isComplete = ({ assetId }: UploadReceipt) => Boolean(assetId) || !requireAssetIds;
    const known = this.cache.get(cacheKey);
    // A URL for which no expiry is found counts as lasting forever here; the age limit below still
    // applies to it.
    const isValid =
      known && (signedUrlExpiry(known.receipt.url) ?? Infinity) > surroundings.now() + VALID_FOR_MS;
    if (isValid && isWithin(REUSED_FOR_MS, known.uploadedAt) && isComplete(known.receipt))
      return known.receipt;
    const isMannequin = source instanceof File;
    const receipt = await uploadReference(
      this.api,
      isMannequin ? source : await readLocalAssetAsFile(source),
      kind,
      isMannequin,
    );
    assertUsableReferenceUrl(receipt.url);
    if (!isComplete(receipt)) throw new UserRefusal('参考图片上传信息不完整，请重新准备后生成');
    // Stored only after both checks have passed, so a refused receipt isn't offered to later
    // batches.
    this.cache.set(cacheKey, { receipt, uploadedAt: surroundings.now() });
    // A Map lists its keys in the order of first insertion, so the first key is the one to drop
    // when the 257th entry arrives.
    const [oldest = ''] = this.cache.keys();
    if (this.cache.size > MAX_CACHED) this.cache.delete(oldest);
    return receipt;
  }
}
