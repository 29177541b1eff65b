import { failureMessage } from '../../../contracts/errors/failureMessage';
import { safeHttpUrl, safePublicHttpsUrl } from '../../../contracts/values/addresses';
import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import type { AccountSession } from '../../api/AccountSession';
import { resultUrlsFromResponse } from '../../api/taskReply';
import { makeScopeGuard } from '../../base/makeScopeGuard';
import { surroundings } from '../../base/surroundings';
import { type Message, noMessage } from '../../ui/Tone';
import type { ResaveContext } from '../resave/ResaveContext';
import { resaveRequest } from '../resave/resaveRequest';
import { isRecordOfMode } from '../results/historyRows';
import type { TaskCenterRow } from './TaskCenterRow';
import { isVideoTaskType } from './taskVocabulary';

export const isVideoTaskRow = ({ page, type, resultUrl }: TaskCenterRow): boolean =>
  page === 'video' ||
  page === 'watermark_remove' ||
  isVideoTaskType(type) ||
  /\.(?:mp4|mov|webm|mkv|avi)$/i.test(URL.parse(resultUrl)?.pathname ?? '');

/** A saved result is shown from its local file. Of the service's addresses, the earlier ones expire. */
function videoAddress({ resultUrl, request: { task, record } }: TaskCenterRow): string {
  if (!isLocalPreviewAsset(resultUrl)) return resultUrl;
  const [present] = resultUrlsFromResponse(record);
  return safeHttpUrl(present) || safeHttpUrl(task?.generationOriginalResultImages?.[0]);
}

async function saveVideo(address: string): Promise<Message> {
  const failed = (text: string): Message => ({ text, tone: 'error' });
  const url = safePublicHttpsUrl(address);
  if (!url) return failed('结果链接不可直接保存，请到历史记录重新保存');
  try {
    const fileName = `Orvanta-视频-${surroundings.now()}.mp4`;
    const { ok, canceled, error } = await orvanta.saveVideoToolResult({ url, kind: 'video', fileName });
    if (canceled) return noMessage;
    return ok ? { text: '视频已保存', tone: 'success' } : failed(error || '视频保存未完成，请重试');
  } catch {
    return failed('视频保存未完成，请检查网络和保存目录');
  }
}

/** Saves a video through the system's dialog, and all pictures of a request as the history does. */
export async function downloadTaskResult(
  api: ResaveContext['api'],
  session: AccountSession,
  row: TaskCenterRow,
): Promise<Message> {
  if (isVideoTaskRow(row)) return saveVideo(videoAddress(row));
  const { task, record = {} } = row.request;
  const ofRecord = isRecordOfMode(record, 'domestic') ? 'domestic' : 'crossBorder';
  const businessMode = task?.businessMode ?? ofRecord;
  const context = { api, session, businessMode, isCurrent: makeScopeGuard(), byUser: true };
  return resaveRequest(context, row.request).catch(failureMessage);
}
