import { isRunningStatus } from '../../../contracts/errors/taskStatusWords';
import { httpUrlList } from '../../../contracts/values/addresses';
import { resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import type { GenerationTask } from '../records/GenerationTask';
import { videoResultUrls } from './videoResultUrls';

const withoutQuery = (url: string): string => url.replace(/[?#].*$/s, '');

/**
 * The result URLs of a legacy image request. A reply can echo its input pictures, and a running task has no
 * results yet, whatever the reply lists.
 */
export function resultsOfTask({ regenerateRequest }: GenerationTask, reply: unknown): string[] {
  if (isRunningStatus(taskStatusFromResponse(reply, ''))) return [];
  const videos = regenerateRequest?.payload.workspace === 'video' ? videoResultUrls(reply) : [];
  if (videos.length > 0) return videos;
  const sent = new Set(httpUrlList(regenerateRequest?.payload.urls).map(withoutQuery));
  return resultUrlsFromResponse(reply).filter((url) => !sent.has(withoutQuery(url)));
}
