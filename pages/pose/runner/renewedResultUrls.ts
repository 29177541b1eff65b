import { isTaskDone } from '../../../contracts/errors/taskStatusWords';
import { resultUrlsFromResponse, taskIdFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import type { RunnerContext } from './RunnerContext';

/** Result addresses expire, so a repeated save asks for the current one. Without an answer it uses the stored one. */
export async function renewedResultUrls(
  run: RunnerContext,
  taskId: string,
  stored: string[],
): Promise<string[]> {
  const reply = await run.ask(() => run.api.queryTask(taskId)).catch(() => null);
  run.list.assertCurrent();
  const urls = resultUrlsFromResponse(reply);
  const isOwnResult = taskIdFromResponse(reply) === taskId && isTaskDone(taskStatusFromResponse(reply, ''));
  return isOwnResult && urls.length === 1 ? urls : stored;
}
