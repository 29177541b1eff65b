import { generationV2QueryPath } from '../../../contracts/generation-v2/taskReceipts';
import { type PlainRecord, record } from '../../../contracts/values/records';

/** A task, none because the request was refused, or the reason why neither is certain. */
export function lookupAnswer(value: unknown, id: string): { taskId: string | null } | string {
  const reply = record(value);
  if (!reply || !isLookupReply(reply, id)) return 'failed';
  const { recovery_state: state, task_id: taskId, query_path: path } = reply;
  if (state === 'rejected') return taskId || path ? 'inconsistent' : { taskId: null };
  if (state !== 'accepted') return String(state);
  try {
    return path === generationV2QueryPath(taskId) ? { taskId: String(taskId) } : 'incomplete';
  } catch {
    return 'incomplete';
  }
}

function isLookupReply(reply: PlainRecord, id: string): boolean {
  const { found, recovery_state: state, model_id: model, generation_route: route } = reply;
  const isStateKnown = found
    ? model === 'image_gpt_2_5' &&
      route === 'v2' &&
      ['accepted', 'accepting', 'rejected'].includes(String(state))
    : state === 'not_found';
  return (
    isStateKnown &&
    typeof found === 'boolean' &&
    reply.lookup_contract_version === 1 &&
    reply.client_request_id === id &&
    reply.can_resubmit === false
  );
}
