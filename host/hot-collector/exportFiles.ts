/*
 * Writes hot product data to a path that the user picks, from a text that the page hands over or
 * from a reply of the service. Both exports settle the format and a suggested name, then pass
 * `saveAs` a function that produces the content. It is called after the dialog, so a cancelled
 * export downloads nothing.
 */
import { extname, join } from 'node:path';
import type {
  HotCollectorContentExport,
  HotCollectorDownloadExport,
  HotCollectorExportResult,
} from '../../contracts/bridge/hotCollectorChannels';
import { parseWebAddress } from '../../contracts/values/addresses';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import type { HostContext } from '../bridge/HostContext';
import { MAX_RESULT_BYTES } from '../cloud/publicHttpAsset';
import { readReplyBytes } from '../cloud/readReply';
import { timeLimit } from '../cloud/timeLimit';
import { replaceFile } from '../files/replaceFile';
import { usableName } from '../files/usableName';

const DOWNLOAD_LIMIT_MS = 300_000;
const fileTypeNames = { csv: 'CSV', json: 'JSON', xlsx: 'Excel' };
type Format = keyof typeof fileTypeNames;

/** Saves a text that the page has built. */
export function exportContent(
  host: HostContext,
  request: HotCollectorContentExport,
): Promise<HotCollectorExportResult> {
  // The page's content is text, so a request for `xlsx` also becomes `csv`.
  const format = request.format === 'json' ? 'json' : 'csv';
  const name = suggestedName(request.fileName, format);
  // The comparison ignores case: `爆款.CSV` stays as it is, while `a/b:c` first becomes `a_b_c` and
  // then `a_b_c.csv`.
  const fileName = name.toLowerCase().endsWith(`.${format}`) ? name : `${name}.${format}`;
  return saveAs(host, fileName, format, async () => String(request.content ?? ''));
}

/** Saves an export file of the service. The headers carry the login, so no other origin is accepted. */
export async function exportDownload(
  host: HostContext,
  request: HotCollectorDownloadExport,
): Promise<HotCollectorExportResult> {
  const url = parseWebAddress(request.url);
  const service = parseWebAddress(host.cloud.cloudApiBaseUrl);
  // If the service address can't be parsed, its origin is undefined and equals no URL's origin, so
  // every download is refused.
  if (
    !url ||
    url.origin !== service?.origin ||
    !/^\/client\/hot-(?:collector|products)\//.test(url.pathname)
  ) {
    throw new Error('invalid hot collector export url');
  }
  // Taken from the path alone, so a query can't change it. `/client/hot-products/export` has no
  // extension and counts as `csv`.
  const extension = extname(url.pathname).slice(1).toLowerCase();
  const format = extension === 'xlsx' || extension === 'json' ? extension : 'csv';
  return saveAs(host, suggestedName(request.fileName, format), format, async () => {
    const response = await host.cloud.fetch(url, {
      headers: request.headers,
      signal: timeLimit(DOWNLOAD_LIMIT_MS),
    });
    const bytes = await readReplyBytes(response, MAX_RESULT_BYTES);
    // Throwing here keeps the body of an error reply out of the user's file. HTTP/2 replies have
    // no status text, hence the fallback with the number.
    if (!response.ok) throw new Error(response.statusText || `导出失败 ${response.status}`);
    return bytes;
  });
}

const suggestedName = (fileName: string | undefined, format: Format): string =>
  safeFilePart(fileName || `hot-products.${format}`);

async function saveAs(
  host: HostContext,
  fileName: string,
  format: Format,
  content: () => Promise<string | Uint8Array>,
): Promise<HotCollectorExportResult> {
  const { desktop } = host;
  const path = await desktop.dialogs.save({
    title: '导出爆款数据',
    defaultPath: join(desktop.folders.path('downloads'), usableName(fileName)),
    filters: [{ name: fileTypeNames[format], extensions: [format] }],
    owner: desktop.windows.focused() ?? host.mainWindow(),
  });
  if (!path) return { ok: false, canceled: true, path: '' };
  // The content is complete before `replaceFile` is called, so a failed download leaves an
  // existing file at this path as it was.
  await replaceFile(path, await content(), { mode: 0o666 });
  return { ok: true, canceled: false, path };
}
