/*
 * Saves a batch of finished videos into one new folder and reports on each of them. Items without
 * a usable web address are dropped, then the user picks a parent folder, and the rest are
 * downloaded side by side. Each item catches its own failure and returns it as a result, from
 * which the counts and messages of the batch are made.
 */
import { join } from 'node:path';
import type { HiddenWatermarkBatchResult, HiddenWatermarkItem } from '../../contracts/bridge/videoChannels';
import { isHttpUrlWithHost } from '../../contracts/values/addresses';
import { contentFieldText } from '../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, recordsIn } from '../../contracts/values/records';
import { compactLocalTimestamp } from '../../contracts/values/stamps';
import { twoDigits } from '../../contracts/values/twoDigits';
import type { HostContext } from '../bridge/HostContext';
import { downloadFailureText, downloadInto } from './downloadMedia';
import { identifyVideoResult } from './identifyMedia';
import { logMediaFailure, logMediaSaved } from './logMediaDownload';

/** Downloads all results into a new subfolder of a folder that the user picks. One failure stops no other item. */
export async function saveHiddenWatermarkBatch(
  host: HostContext,
  request: { items: HiddenWatermarkItem[] },
): Promise<HiddenWatermarkBatchResult> {
  const nothing = { ok: false, canceled: false, path: '', savedCount: 0, results: [], failures: [] };
  // Dropped items appear neither in the results nor in the failures, and positions are counted
  // without them.
  const items = recordsIn(asPlainObject(request).items).filter(({ resultUrl }) =>
    isHttpUrlWithHost(resultUrl),
  );
  // Answers before the dialog opens, so nobody picks a folder for nothing.
  if (items.length === 0) return { ...nothing, failures: ['没有可保存的成功结果。'] };

  const { desktop } = host;
  const [parent] = await desktop.dialogs.open({
    title: '选择保存目录',
    kind: 'folder',
    defaultPath: desktop.folders.path('downloads'),
    owner: desktop.windows.focused() ?? host.mainWindow(),
  });
  // An empty choice means that the user closed the dialog, which is no failure.
  if (!parent) return { ...nothing, canceled: true };

  // Named once for the whole batch, so all items share the folder. `downloadInto` creates it.
  const folder = join(parent, `暗水印去除结果_${compactLocalTimestamp()}`);
  // `Promise.all` keeps the order of the items, whichever download ends first.
  const results = await Promise.all(
    items.map((item, position) => saveItem(host, folder, item, position + 1)),
  );
  const failures = results.filter(({ ok }) => !ok).map(({ index, error }) => `第 ${index} 个结果：${error}`);
  const savedCount = results.length - failures.length;
  // `ok` needs every item to succeed: with two of three saved it is false, `savedCount` is 2 and
  // there is one failure text.
  return { ok: failures.length === 0, canceled: false, path: folder, savedCount, results, failures };
}

async function saveItem(host: HostContext, folder: string, item: PlainRecord, position: number) {
  // The item's own whole number is kept, even 0. Otherwise its position counts, starting from 1.
  const index = Number.isSafeInteger(item.index) ? Number(item.index) : position;
  const clientRequestId = contentFieldText(item.clientRequestId);
  const url = String(item.resultUrl);
  try {
    const name = `暗水印去除_${twoDigits(index)}`;
    // Two items with the same index get the same name here; `downloadInto` then takes the next
    // free one for the second.
    const path = await downloadInto(host, { url, identify: identifyVideoResult }, { folder, name });
    await logMediaSaved(host, url);
    return { index, clientRequestId, ok: true, path, error: '' };
  } catch (error) {
    const text = downloadFailureText(error);
    await logMediaFailure(host, 'save-hidden-watermark-batch-error', text);
    return { index, clientRequestId, ok: false, path: '', error: text };
  }
}
