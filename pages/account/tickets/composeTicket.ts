/*
 * Builds the `Ticket` that is sent to support, either from the user's form or from a failed task.
 * Both ways read the stored tasks first, then wait for the service, and join the text blocks with
 * `paragraphs`. The blocks themselves are written by the ticket diagnostics, with the wording of
 * the task pages. The finished ticket is returned to the caller, which has to send it.
 */
import type { AccountSession } from '../../api/AccountSession';
import type { ApiClient } from '../../api/ApiClient';
import type { Ticket } from '../../api/calls/supportCalls';
import { clientVersion } from '../../api/clientVersion';
import { getDeviceId } from '../../api/rememberedLogin';
import { uploadFiles } from '../../api/uploads/uploads';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { recordMessage } from '../../tasks/records/recordMessage';
import { publicTaskFailureMessage, publicTaskStatus } from '../../tasks/records/taskDisplay';
import {
  buildTicketDiagnosticLog,
  failedTaskTicketContent,
  taskFailureDiagnosticBlock,
  ticketNeedsDiagnosticLog,
} from './ticketDiagnostics';

export interface TicketDraft {
  readonly type: string;
  readonly title: string;
  readonly content: string;
  readonly relatedTaskId: string;
  readonly files: readonly File[];
  readonly attachLog: boolean;
}

const wording = { publicTaskStatus, publicTaskFailureMessage };

/**
 * A function, so that the device id is read for each ticket and not once when the module loads.
 */
const sender = () => ({ client_version: clientVersion, device_id: getDeviceId() });

/**
 * Empty blocks are dropped before joining, so a ticket without diagnostics doesn't end in blank
 * lines.
 */
const paragraphs = (...texts: string[]): string => texts.filter(Boolean).join('\n\n');

/** A failed query must not keep the user from asking for help. */
const latestTaskReply = async (client: ApiClient, taskId = ''): Promise<unknown> =>
  taskId ? client.queryTask(taskId).catch(() => undefined) : undefined;

/** Uploads the attachments and adds the diagnostics. `createTicket` cuts the content to its limit. */
export async function composeFormTicket(
  client: ApiClient,
  session: AccountSession,
  draft: TicketDraft,
): Promise<Ticket> {
  // Read before any wait: another account may be signed in afterwards.
  const tasks = loadGenerationTasks();
  // A field of mere spaces becomes '', which skips the query and leaves `related_task_id` out of
  // the ticket.
  const relatedId = draft.relatedTaskId.trim();
  // Unlike the task query, a failed upload is not caught: it rejects the whole call and no ticket
  // is made.
  const attachments = await uploadFiles(client, draft.files, 'ticket_attachment');
  const reply = draft.type === 'generation_failed' && (await latestTaskReply(client, relatedId));
  // Both the user's tick and the type decide: a 'consultation' gets no log even when it is ticked.
  const attachLog = draft.attachLog && ticketNeedsDiagnosticLog(draft.type);
  return {
    type: draft.type,
    title: draft.title.trim(),
    content: paragraphs(
      draft.content.trim(),
      reply ? taskFailureDiagnosticBlock(reply, wording, '提交前最新服务端诊断') : '',
      attachLog ? await buildTicketDiagnosticLog(session, relatedId, tasks) : '',
    ),
    ...(relatedId && { related_task_id: relatedId }),
    attachments,
    ...sender(),
  };
}

export async function composeFailedTaskTicket(
  client: ApiClient,
  session: AccountSession,
  task: GenerationTask,
): Promise<Ticket> {
  const tasks = loadGenerationTasks();
  // A task that never got a `taskId` is named by its local id. With only `id: 'batch-10'` the
  // ticket relates to 'batch-10' and, since the query takes `task.taskId`, the service isn't
  // asked.
  const relatedId = task.taskId || task.id;
  const reply = await latestTaskReply(client, task.taskId);
  // The copy of the task carries the text from `recordMessage`, as `failedTaskTicketContent`
  // prints `message` as it is. The stored task stays unchanged.
  return {
    type: 'generation_failed',
    title: `${task.title || '生成任务'}失败`,
    content: paragraphs(
      failedTaskTicketContent({ ...task, message: recordMessage(task).text }, wording, reply),
      await buildTicketDiagnosticLog(session, relatedId, tasks),
    ),
    related_task_id: relatedId,
    attachments: [],
    ...sender(),
  };
}
