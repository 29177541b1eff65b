import type { SignedInCall } from '../http/Call';
import { Refusal } from '../http/refusals';
import { acceptTask } from '../routes/acceptTask';
import { checkReferences } from '../state/checkReferences';
import type { Task, TaskOrder } from '../state/Task';

type VideoOrder = Omit<TaskOrder, 'route' | 'clientRequestId' | 'request'>;

/**
 * Accepts a submission once: a later copy gets the first one's task. Nothing in here waits, so do any reading of
 * files before.
 */
export function acceptVideo(call: SignedInCall, order: () => VideoOrder): Task {
  const { state, account, body, entry } = call;
  const { clientRequestId } = entry;
  if (!clientRequestId) throw new Refusal('badRequest', 'no client_request_id');
  // The history tells videos by their workspace, which some of these bodies leave out.
  const request = { workspace: 'video', ...body };
  const earlier = state.submissions.earlierCopy(account, clientRequestId, request);
  if (earlier) return earlier.task;
  checkReferences(state, account, body);
  return acceptTask(call, { route: 'legacy', clientRequestId, request, ...order() });
}
