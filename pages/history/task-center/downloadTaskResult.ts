import { safeHttpUrl, safePublicHttpsUrl } from '../../../contracts/values/addresses';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import { openExternalLink } from '../../api/openExternalLink';
import { surroundings } from '../../base/surroundings';
import { storedTask } from '../../tasks/records/generationTaskStore';
import type { TaskCenterRow } from './TaskCenterRow';
import { isVideoTaskType } from './taskVocabulary';

const NOT_SAVABLE = '结果链接不可直接保存，请到历史记录重新保存';

export const isVideoTaskRow = ({ page, type, resultUrl }: TaskCenterRow): boolean =>
  page === 'video' ||
  page === 'watermark_remove' ||
  isVideoTaskType(type) ||
  /\.(?:mp4|mov|webm|mkv|avi)$/i.test(URL.parse(resultUrl)?.pathname ?? '');

/** A saved result is shown from its local file, which no browser can open: the service's address is used instead. */
function downloadAddress({ id, resultUrl, serviceUrl }: TaskCenterRow): string {
  if (!isLocalPreviewAsset(resultUrl)) return resultUrl;
  const task = storedTask(id.replace(/^local-/, ''));
  return safeHttpUrl(serviceUrl) || safeHttpUrl(task?.generationOriginalResultImages?.[0]);
}

async function saveVideoTaskResult(address: string): Promise<string> {
  if (!globalThis.orvanta) return '本地保存模块不可用，请重启软件后重试';
  const url = safePublicHttpsUrl(address);
  if (!url) return NOT_SAVABLE;
  try {
    const fileName = `Orvanta-视频-${surroundings.now()}.mp4`;
    const { ok, canceled, error } = await orvanta.saveVideoToolResult({ url, kind: 'video', fileName });
    if (canceled) return '';
    return ok ? '视频已保存' : error || '视频保存未完成，请重试';
  } catch {
    return '视频保存未完成，请检查网络和保存目录';
  }
}

/** Saves a video through the system's dialog, and opens anything else in the browser. Returns the page's message. */
export async function downloadTaskResult(row: TaskCenterRow): Promise<string> {
  const address = downloadAddress(row);
  if (isVideoTaskRow(row)) return saveVideoTaskResult(address);
  if (!address) return NOT_SAVABLE;
  return openExternalLink(address).then(
    () => '',
    () => NOT_SAVABLE,
  );
}
