import { customerMessage, sanitizeTaskMessage } from '../../../contracts/errors/customerMessage';
import { saysPointsMissing } from '../../../contracts/errors/failureMessage';
import type { Message, MessageReason } from '../../../contracts/errors/Message';
import { isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { GenerationTask } from './GenerationTask';

/** The fields in which a record keeps a message. */
export const asRecorded = ({ text, reason = 'other' }: Omit<Message, 'tone'>) => ({ message: text, reason });

/**
 * The record with the changes applied. A reason belongs to its message: a new message that brings none gets `other`,
 * also when the caller spread the earlier record.
 */
export function withChanges<Task extends GenerationTask>(task: Task, changes: Partial<Task>): Task {
  const next = { ...task, ...changes };
  const isOutdated = next.message !== task.message && next.reason === task.reason;
  return isOutdated ? { ...next, reason: 'other' } : next;
}

/** For a new record: what it says is worded already. */
export const withReason = (task: GenerationTask): GenerationTask =>
  task.message && !task.reason ? { ...task, reason: 'other' } : task;

/** What a record says. Without a reason it may be the service's text, which is reworded. */
export function recordMessage({ message = '', reason, status }: GenerationTask): {
  text: string;
  reason: MessageReason;
} {
  if (reason) return { text: message, reason };
  const text = sanitizeTaskMessage(message && isTaskFailed(status) ? customerMessage(message) : message);
  return { text, reason: saysPointsMissing(message) ? 'points' : 'other' };
}
