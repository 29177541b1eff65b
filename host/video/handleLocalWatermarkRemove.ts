/*
 * Saves the video behind a pasted link and answers with a result object, whether or not that
 * works. The link and the folder are checked before anything is downloaded. The address then
 * supplies the title, `downloadInto` fetches and names the file, and a throttle passes its
 * progress on to the caller. An error thrown on the way ends in the one `catch`, which turns it
 * into text for the page.
 */
import { basename, isAbsolute, posix } from 'node:path';
import type {
  LocalWatermarkRemoveRequest,
  LocalWatermarkRemoveResult,
} from '../../contracts/bridge/videoChannels';
import { parseWebAddress } from '../../contracts/values/addresses';
import { recordText } from '../../contracts/values/fieldText';
import { safeFilePart } from '../../contracts/values/safeFilePart';
import { uniqueStamp } from '../../contracts/values/stamps';
import type { HostContext } from '../bridge/HostContext';
import { defaultOutputRoot } from '../results/defaultOutputRoot';
import { downloadFailureText, downloadInto } from './downloadMedia';
import { identifyLinkedVideo } from './identifyMedia';

/**
 * 838,860,800 bytes. Passed as `maxBytes`, it replaces the 5 GiB default of `downloadInto`.
 */
const localWatermarkMaxBytes = 800 * 1024 * 1024;
const reportEveryMs = 200;

type Report = (bytes: number, total: number) => void;

/** Downloads a direct video link as it is; nothing is removed from the picture. Never rejects. */
export async function handleLocalWatermarkRemove(
  host: HostContext,
  request: LocalWatermarkRemoveRequest,
  report: Report = () => {},
): Promise<LocalWatermarkRemoveResult> {
  try {
    const link = recordText(request, ['sourceUrl']);
    if (!link) throw new Error('请粘贴需要处理的视频链接');
    const url = parseWebAddress(link);
    if (!url) throw new Error('仅支持 http 或 https 视频直链');
    const outputDir = recordText(request, ['outputDir']) || defaultOutputRoot(host);
    // A relative folder would depend on the working directory of the process.
    if (!isAbsolute(outputDir)) throw new Error('保存目录需要填写完整路径，请重新选择');

    const title = titleOf(url);
    const progress = throttled(report);
    const media = {
      url: url.href,
      maxBytes: localWatermarkMaxBytes,
      identify: identifyLinkedVideo,
      onProgress: progress.update,
    };
    // The stamp goes in as the suffix, so shortening a long title can't cut it off.
    const filePath = await downloadInto(host, media, {
      folder: outputDir,
      name: title,
      suffix: `_${uniqueStamp()}`,
    });
    // The throttle may have held back the last update, so the final count is reported once more.
    progress.finish();
    const fileName = basename(filePath);
    return {
      ok: true,
      status: 'completed',
      fileName,
      filePath,
      outputDir,
      title,
      sourcePlatform: 'direct',
      error: '',
    };
  } catch (error) {
    const names = { fileName: '', filePath: '', outputDir: '', title: '' };
    return {
      ok: false,
      status: 'failed',
      ...names,
      sourcePlatform: 'unknown',
      error: downloadFailureText(error),
    };
  }
}

/** The file name in the address. Leading dots are dropped, because they would hide the saved file. */
function titleOf({ pathname }: URL): string {
  // `/v/clip.mp4` gives `clip`; the saved file's extension comes from its content instead.
  // Decoding waits until after the split, so an escaped slash can't shift where the name begins.
  let { name } = posix.parse(pathname);
  try {
    name = decodeURIComponent(name);
  } catch {
    // Not UTF-8: the escaped name will do.
  }
  // Dots and spaces go first, so a name made up only of them becomes empty and gets the fallback
  // title.
  return safeFilePart(name.replace(/^[.\s]+/, '') || '视频去水印');
}

/**
 * Reports 0 of 0 at once, then at most one update per 200 ms: of updates after 50, 150 and 210 ms,
 * only the last is passed on. `finish` ignores the interval and gives the received count as the
 * total too, so progress ends complete even if the total was never known.
 */
function throttled(report: Report) {
  let received = 0;
  let reportedAt = Date.now();
  report(0, 0);
  return {
    update(bytes: number, total: number) {
      received = bytes;
      if (Date.now() - reportedAt < reportEveryMs) return;
      reportedAt = Date.now();
      report(bytes, total);
    },
    finish: () => report(received, received),
  };
}
