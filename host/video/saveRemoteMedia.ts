/*
 * Saves a remote file either straight into a given folder or over a path picked in a dialog. The
 * inner function chooses between the two and resolves to the saved path, or to null if the user
 * cancels. The outer one checks the address, logs the outcome and turns path, null or error into
 * the result for the page.
 */
import { isAbsolute } from 'node:path';
import type { RemoteMediaRequest, SavedMedia } from '../../contracts/bridge/videoChannels';
import { parseWebAddress } from '../../contracts/values/addresses';
import { asPlainObject } from '../../contracts/values/records';
import type { HostContext } from '../bridge/HostContext';
import { chooseSavePath, splitFileName } from './chooseSavePath';
import { downloadFailureText, downloadInto, downloadOver, type MediaDownload } from './downloadMedia';
import { identifyAnyMedia } from './identifyMedia';
import { logMediaFailure, logMediaSaved } from './logMediaDownload';

/** Downloads a file into `outputDir`, or to a path that the user chooses. Never rejects. */
export async function saveRemoteMedia(host: HostContext, request: RemoteMediaRequest): Promise<SavedMedia> {
  try {
    if (!parseWebAddress(request?.url)) throw new Error('仅支持 http 或 https 下载地址。');
    const path = await save(host, request);
    // Null means canceled: nothing was downloaded, so nothing is logged.
    if (path) await logMediaSaved(host, request.url);
    return { ok: path !== null, canceled: path === null, path: path ?? '', error: '' };
  } catch (error) {
    const text = downloadFailureText(error);
    await logMediaFailure(host, 'save-remote-media-error', text);
    return { ok: false, canceled: false, path: '', error: text };
  }
}

async function save(host: HostContext, { url, fileName, headers, outputDir }: RemoteMediaRequest) {
  const { stem, extension } = splitFileName(fileName);
  const media: MediaDownload = {
    url,
    headers: Object.fromEntries(
      Object.entries(asPlainObject(headers)).map(([name, value]) => [name, String(value)]),
    ),
    // The check runs even if the requested name has an extension, because it throws on an empty
    // file or a web page. Its answer is used only when the name has none.
    identify(start, contentType) {
      const detected = identifyAnyMedia(url, start, contentType);
      return extension || detected;
    },
  };
  const folder = typeof outputDir === 'string' ? outputDir.trim() : '';
  if (folder && !isAbsolute(folder)) throw new Error('保存目录需要填写完整路径，请重新选择');
  // Picks a free name and replaces nothing, while the dialog's path below may be an existing file
  // that is overwritten.
  if (folder) return downloadInto(host, media, { folder, name: stem });
  const path = await chooseSavePath(host, fileName, 'any');
  // An existing file at that path stays as it is until the download is complete and accepted.
  if (path) await downloadOver(host, media, path);
  return path;
}
