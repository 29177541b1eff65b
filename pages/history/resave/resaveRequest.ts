import { failureMessage } from '../../../contracts/errors/failureMessage';
import { selectFolder } from '../../api/selectFolder';
import { storedTask } from '../../tasks/records/generationTaskStore';
import { needsOtherFolder } from '../../tasks/saving/saveResults';
import type { Message } from '../../ui/Tone';
import { withTaskId } from '../foundRequests';
import { isLeftToRunner } from './isLeftToRunner';
import type { KnownRequest, ResaveContext } from './ResaveContext';
import { resaveHistoryRecord } from './resaveHistoryRecord';
import { resaveLocalTask } from './resaveLocalTask';
import { isVideoJobEntry, resaveVideoEntry } from './resaveVideoEntry';

/** Takes the route that the kind of request needs. */
async function resaveByKind(context: ResaveContext, request: KnownRequest): Promise<Message> {
  const { record } = request;
  if (isVideoJobEntry(request)) return resaveVideoEntry(context, request);
  if (!request.task) return resaveHistoryRecord(context, record ?? {});
  const task = storedTask(request.task.id) ?? request.task;
  if (!record || task.taskId) return resaveLocalTask(context, task);
  const named = withTaskId(task, record);
  return named ? resaveLocalTask(context, named) : resaveHistoryRecord(context, record);
}

/**
 * Saves all results of a request again. When the folder takes no files, such as one on a drive that was removed, the user
 * can name another.
 */
export async function resaveRequest(context: ResaveContext, request: KnownRequest): Promise<Message> {
  const { task } = request;
  const saving = resaveByKind(context, request);
  const isRefused = needsOtherFolder(await saving.catch(failureMessage));
  // The runner's own cards ask for a folder.
  if (!isRefused || !context.isCurrent() || (task && isLeftToRunner(task))) return saving;
  const outputDir = await selectFolder(task?.outputDir);
  return outputDir ? resaveByKind({ ...context, outputDir }, request) : saving;
}
