/*
 * Hands the announced installer to the host and turns the reply into one result with a reason for
 * each kind of failure. A missing digest, bridge or address ends the call before the host is
 * asked.
 */
import { type AppVersionInfo, normalizeSha256 } from '../../api/calls/appVersion';
import { updateDownloadUrl } from './appUpdate';

type UpdateDownloadResult =
  | { ok: true; path: string; sha256: string; size: number }
  | { ok: false; reason: 'no-hash' | 'no-bridge' | 'verify-failed'; message: string };

function installerName(url: string): string {
  // URL.parse gives null for a malformed address instead of throwing, and findLast passes over the
  // empty piece after a trailing slash.
  const name = URL.parse(url)?.pathname.split('/').findLast(Boolean) ?? '';
  try {
    // Throws on a broken escape such as %ZZ; the empty name then leaves fileName out of the
    // request.
    return decodeURIComponent(name);
  } catch {
    return '';
  }
}

/** Has the host download the installer and check it against the announced size and digest. */
export async function downloadVerifiedUpdate(info: AppVersionInfo): Promise<UpdateDownloadResult> {
  const sha256 = normalizeSha256(info.sha256);
  const url = updateDownloadUrl(info);
  if (!sha256) return { ok: false, reason: 'no-hash', message: '服务端未下发安装包校验值，无法验证更新包。' };
  // Read through globalThis, since the bare name would throw where no host has defined it.
  if (!globalThis.orvanta) return { ok: false, reason: 'no-bridge', message: '当前客户端不支持安装包校验。' };
  if (!url) return { ok: false, reason: 'verify-failed', message: '服务端未下发安装包下载地址。' };

  const size = Number(info.size);
  const fileName = installerName(url);
  const reply = await orvanta.downloadUpdatePackage({
    url,
    sha256,
    ...(Number.isFinite(size) && size > 0 && { size }),
    ...(fileName && { fileName }),
  });
  return reply.ok && reply.path
    ? { ok: true, path: reply.path, sha256: reply.actualSha256, size: reply.size }
    : { ok: false, reason: 'verify-failed', message: reply.message || '安装包校验未通过，已停止安装。' };
}
