/*
 * Downloads an installer into a folder of its own and returns its path only when the SHA-256 read
 * back from the disk equals the requested one. Digest and address are checked before anything is
 * touched; then earlier downloads are cleared, the file is fetched and measured, and its size and
 * digest are compared. The handled failures come back as a result with a reason instead of being
 * thrown, and those after the download began remove the folder first. A path from an earlier call
 * doesn't outlive the next download.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { UpdatePackageRequest, UpdatePackageResult } from '../../contracts/bridge/cloudChannels';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { usableName } from '../files/usableName';
import { maskedMessage } from './maskedMessage';

const UPDATE_PACKAGE_MAX_BYTES = 838_860_800;
/**
 * 15 minutes, applied as an idle timeout below.
 */
const UPDATE_PACKAGE_TIMEOUT_MS = 900_000;

/** Downloads and verifies the installer of a new version. An unverified file is deleted. */
export async function downloadUpdatePackage(
  host: HostContext,
  request: UpdatePackageRequest,
): Promise<UpdatePackageResult> {
  // The measured digest is lower-case hex and is compared as text, so this one needs the same
  // form. A missing value becomes empty and fails the pattern.
  const expectedSha256 = String(request.sha256 ?? '')
    .trim()
    .toLowerCase();
  // Status, size and digest stay empty unless `found` overrides them, which happens only once a
  // file was measured.
  const refuse = (reason: UpdatePackageResult['reason'], message: string, found = {}) => ({
    ...{ ok: false, status: 0, path: '', expectedSha256, actualSha256: '', size: 0, message, reason },
    ...found,
  });

  // Besides the comparison, the folder and the fallback name rely on this: they contain the first
  // 12 characters.
  if (!/^[0-9a-f]{64}$/.test(expectedSha256)) {
    return refuse('invalid-sha256', '更新包校验值缺失或不合法，已停止下载。');
  }
  const address = String(request.url ?? '').trim();
  // The URL constructor throws on an address without a scheme, such as "setup.exe", so this test
  // must come before it.
  if (!URL.canParse(address)) return refuse('invalid-url', '更新包地址不合法。');
  if (new URL(address).protocol !== 'https:') return refuse('invalid-url', '更新包地址必须使用 HTTPS。');

  const digestStart = expectedSha256.slice(0, 12);
  const updates = join(host.userData, 'updates');
  const folder = join(updates, `${Date.now()}-${digestStart}`);
  const path = join(folder, fileName(request.fileName, digestStart));
  const failed = async (what: string, error: unknown) => {
    // A failed removal is swallowed, so the caller still learns why the download failed.
    await remove(folder);
    return refuse('download-error', `${what}：${maskedMessage(error, '未知错误')}`);
  };

  try {
    // Earlier installers, and the parts that a killed client left.
    await remove(updates);
    // The removal took the parent folder too; `recursive` creates both again.
    await mkdir(folder, { recursive: true });
    await host.cloud.downloadPublicHttpAssetToFile(address, path, {
      httpsOnly: true,
      // Its checksum decides.
      expected: 'any',
      maxBytes: UPDATE_PACKAGE_MAX_BYTES,
      timeoutMs: UPDATE_PACKAGE_TIMEOUT_MS,
      // Who can't download a forced update can't use the client any more.
      isIdleTimeout: true,
    });
  } catch (error) {
    return failed('安装包下载失败', error);
  }

  let found: { size: number; actualSha256: string };
  try {
    found = await measure(path);
  } catch (error) {
    return failed('安装包读取失败', error);
  }

  const { size, actualSha256 } = found;
  const announced = Number(request.size);
  // A missing, non-numeric, zero or negative size skips this check and leaves the decision to the
  // digest. An announced 5 against 12 bytes on the disk is refused here, before the digests are
  // compared.
  if (Number.isFinite(announced) && announced > 0 && announced !== size) {
    await remove(folder);
    const sizes = `应为 ${announced} 字节，实际 ${size} 字节`;
    const message = `安装包大小与下发值不一致（${sizes}），已删除，未执行安装。`;
    return refuse('size-mismatch', message, { status: 200, ...found });
  }
  if (actualSha256 !== expectedSha256) {
    await remove(folder);
    const message =
      '安装包校验失败（SHA-256 与官方下发值不一致），已删除，未执行安装。请重新下载或联系客服。';
    return refuse('sha256-mismatch', message, { status: 200, ...found });
  }
  return { ok: true, status: 200, path, expectedSha256, ...found, message: '安装包校验通过。' };
}

function fileName(given: string | undefined, digestStart: string): string {
  // The extension is tested after the cleaning, so a name that lost it there gets the fallback as
  // well. "notes.txt" becomes "orvx_setup_", the digest's first 12 characters and ".exe".
  const name = safeFilePart(String(given ?? '').trim());
  return /\.exe$/i.test(name) ? usableName(name) : `orvx_setup_${digestStart}.exe`;
}

/** Hashes the file on disk, not the received bytes. */
async function measure(path: string): Promise<{ size: number; actualSha256: string }> {
  // Reading in chunks keeps a large installer from being held in memory whole.
  const hash = createHash('sha256');
  let size = 0;
  for await (const chunk of createReadStream(path)) {
    hash.update(chunk);
    size += chunk.length;
  }
  return { size, actualSha256: hash.digest('hex') };
}

/** Virus scanners read an installer for seconds. */
const remove = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
