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
  key: string;
  kind: 'reference' | 'product';
  source: LocalAssetItem | File;
};

const REUSED_FOR_MS = 30 * 60_000;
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

async function referenceUploadCacheKey({ key, kind, source }: ReferenceUploadItem): Promise<string> {
  if (!(source instanceof File))
    return JSON.stringify([
      kind,
      source.id,
      source.hash ?? source.updatedAt ?? source.createdAt,
      source.size,
    ]);
  return JSON.stringify([key, await sha256Hex(new Uint8Array(await source.arrayBuffer()))]);
}

/** Uploads each reference of a batch once, and reuses the recent uploads of earlier batches. */
export class ReferenceUploads {
  private readonly api: ApiClient;
  private readonly cache = new Map<string, { receipt: UploadReceipt; uploadedAt: number }>();

  constructor(api: ApiClient) {
    this.api = api;
  }

  async upload(
    items: readonly ReferenceUploadItem[],
    requireAssetIds: boolean,
    assertCurrent: () => void,
    onProgress: (done: number, total: number) => void,
  ) {
    const started = new Map<string, Promise<UploadReceipt>>();
    const receipts = new Map<string, UploadReceipt>();
    onProgress(0, items.length);
    await runWithConcurrency(
      items,
      async (item) => {
        const cacheKey = await referenceUploadCacheKey(item);
        const receipt = started.get(cacheKey) ?? this.uploadOne(item, cacheKey, requireAssetIds);
        started.set(cacheKey, receipt);
        receipts.set(item.key, await receipt);
        onProgress(receipts.size, items.length);
      },
      { concurrency: 6, assertCurrent },
    );
    return receipts;
  }

  private async uploadOne(
    { kind, source }: ReferenceUploadItem,
    cacheKey: string,
    requireAssetIds: boolean,
  ): Promise<UploadReceipt> {
    const isComplete = ({ assetId }: UploadReceipt) => Boolean(assetId) || !requireAssetIds;
    const known = this.cache.get(cacheKey);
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
    this.cache.set(cacheKey, { receipt, uploadedAt: surroundings.now() });
    const [oldest = ''] = this.cache.keys();
    if (this.cache.size > MAX_CACHED) this.cache.delete(oldest);
    return receipt;
  }
}
