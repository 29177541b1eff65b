import { detectImageExtension, detectVideoExtension, extensionFromAsset } from '../files/fileSignatures';

// What each kind of download accepts. All give the file's extension, or throw.

const NOT_A_VIDEO = '下载内容不是有效的视频文件';

const head = (start: Uint8Array): string => Buffer.from(start.subarray(0, 12)).toString('latin1');

/** Results were paid for, so any video container counts, whatever type the server declares. */
export function identifyVideoResult(start: Uint8Array): string {
  const known = detectVideoExtension(start);
  if (known) return known;
  const text = head(start);
  if (text.slice(4, 8) === 'ftyp' && !detectImageExtension(start)) return 'mp4';
  if (text.startsWith('\x1aE\xdf\xa3')) return 'mkv';
  if (/^RIFF.{4}AVI /s.test(text)) return 'avi';
  throw new Error(NOT_A_VIDEO);
}

export function identifyAudioResult(start: Uint8Array): string {
  const startsWithFrame = start[0] === 0xff && (start[1] ?? 0) >= 0xe0;
  if (startsWithFrame || head(start).startsWith('ID3')) return 'mp3';
  throw new Error('下载内容不是有效的音频文件');
}

/** A link that the user pasted must be a video by its declared type and by its content. */
export function identifyLinkedVideo(start: Uint8Array, contentType: string): string {
  const extension = contentType.startsWith('video/') ? detectVideoExtension(start) : '';
  if (!extension) throw new Error(`${NOT_A_VIDEO}，目前仅支持视频直链`);
  return head(start).endsWith('M4V ') ? 'm4v' : extension;
}

/** Any file but an empty one or a web page, which some networks send in place of an error. */
export function identifyAnyMedia(url: string, start: Uint8Array, contentType: string): string {
  if (start.length === 0 || contentType === 'text/html') throw new Error('下载内容不是有效的媒体文件');
  return extensionFromAsset(url, contentType, start);
}
