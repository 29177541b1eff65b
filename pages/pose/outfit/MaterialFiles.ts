/*
 * Keeps the promise of each file and digest by asset id, so callers that ask at the same time wait
 * for the same read. A digest is computed from the file that `read` returns and therefore shares
 * its cache.
 */
import { sha256Hex } from '../../base/sha256Hex';
import { type LocalAssetItem, readLocalAssetAsFile } from '../../library/localAssets';

/** Concurrent callers share one attempt; a failed one is not kept. */
function cached<Value>(
  cache: Map<string, Promise<Value>>,
  key: string,
  make: () => Promise<Value>,
): Promise<Value> {
  const value = cache.get(key) ?? make();
  cache.set(key, value);
  value.catch(() => cache.delete(key));
  return value;
}

/** Reads each asset of a workspace from the library at most once. */
export class MaterialFiles {
  private readonly files = new Map<string, Promise<File>>();
  private readonly digests = new Map<string, Promise<string>>();

  read(asset: LocalAssetItem): Promise<File> {
    return cached(this.files, asset.id, () => readLocalAssetAsFile(asset));
  }

  async isSameImage(a: LocalAssetItem, b: LocalAssetItem): Promise<boolean> {
    if (a.id === b.id) return true;
    if (a.hash && b.hash) return a.hash === b.hash;
    // Runs only when a stored hash is missing. Different sizes settle the answer without reading
    // either file; only equal sizes cost a digest of both.
    return a.size === b.size && (await this.digest(a)) === (await this.digest(b));
  }

  forget(assetId: string): void {
    this.files.delete(assetId);
  }

  private digest(asset: LocalAssetItem): Promise<string> {
    return cached(this.digests, asset.id, async () => {
      const bytes = await (await this.read(asset)).arrayBuffer();
      return sha256Hex(new Uint8Array(bytes));
    });
  }
}
