import { hasHttpScheme } from '../../../contracts/values/addresses';
import { API_BASE_URL } from '../../api/transport/pageRoute';

/** Types that can't run scripts when they are opened on the pages' origin. */
const PASSIVE_TYPE = /^(?:(?:audio|video)\/[\w.-]+|image\/(?:png|jpeg|webp|gif))$/;
const TYPES: Record<string, string> = {
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  jpg: 'image/jpeg',
  srt: 'application/x-subrip',
};

/** Empty for an address that can't be fetched. */
export function resolveMediaUrl(address: string): string {
  if (hasHttpScheme(address)) return address;
  return address.startsWith('/') ? (URL.parse(address, `${API_BASE_URL}/`)?.href ?? '') : '';
}

/** Fetches a result through the host. Only the service's own origin gets the login; fetch drops it at a redirect to another. */
export async function downloadAuthorizedMedia(
  url: string,
  accessToken: string,
  fileName: string,
): Promise<Blob> {
  const isOwn = new URL(url).origin === URL.parse(API_BASE_URL)?.origin;
  const reply = await orvanta.downloadBinary({
    url,
    headers: isOwn ? { Authorization: `Bearer ${accessToken}` } : {},
    expected: fileName.endsWith('.srt') ? 'text' : undefined,
  });
  if (!reply.ok) throw new Error('音频下载失败');
  const reported = reply.contentType.replace(/;.*/s, '').trim().toLowerCase();
  const type = PASSIVE_TYPE.test(reported) ? reported : TYPES[fileName.slice(-3)];
  return new Blob([new Uint8Array(reply.bytes)], { type: type ?? 'application/octet-stream' });
}
