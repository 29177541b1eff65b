import { isTaskClaimed } from '../../tasks/records/taskClaims';
import { noMessage } from '../../ui/Tone';
import type { SetRequestKind } from '../replies/setFailureMessage';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { currentSetSpec, sameSpecRunning } from '../state/setDraft';
import { SET_RUNNING_MESSAGE } from '../state/setMessages';
import { ecommercePendingAction, lostRequestMessage, sameSetSpec } from './EcommerceSetPendingRequest';
import { listParkedSetRequests, parkedSetRequestsOf, parkSetRequest } from './parkedSetRequests';
import { readPendingSetRequest, removePendingSetRequest } from './pendingSetRequests';

/** Until when a request with the form's settings can't be repeated, because its reply was lost. */
export function lostMessage(state: SetDesignerState, kind: SetRequestKind): string {
  const spec = currentSetSpec(state, kind);
  const lost = [state.pending, ...state.parked].find(
    (request) => request && ecommercePendingAction(request) === 'release' && sameSetSpec(request, spec),
  );
  return lost ? lostRequestMessage(lost) : '';
}

/**
 * Makes room for a new request by parking the current one, which goes on at the service. Returns why the new one must
 * not start; empty when it may.
 */
export function guardOlderSetRequests(designer: SetDesigner, kind: SetRequestKind): string {
  const { ownerKey } = designer;
  if (designer.state.submissionGuard) return '任务提交中';
  const parked = parkedSetRequestsOf(ownerKey);
  if (!parked) return '本地任务记录无法读取，新任务暂未提交';
  designer.set({ parked, analysisNotice: noMessage });
  if (sameSpecRunning(designer.state, kind)) return lostMessage(designer.state, kind) || SET_RUNNING_MESSAGE;

  // Both markets share one entry per account, and a new analysis would overwrite that of the other page.
  const stored = kind === 'analysis' ? readPendingSetRequest(ownerKey) : null;
  if (stored?.status === 'submitting' && isTaskClaimed(stored.clientRequestId)) return '任务提交中';
  const older = designer.state.pending ?? stored;
  if (!older) return '';
  if (!parkSetRequest(older)) return '本地无法保存旧任务，新任务暂未提交';
  removePendingSetRequest(ownerKey, older.clientRequestId);
  if (readPendingSetRequest(ownerKey)?.clientRequestId === older.clientRequestId) {
    return '旧任务记录尚未保存完整，新任务暂未提交';
  }
  designer.endPoll();
  designer.set({ pending: null, parked: listParkedSetRequests(ownerKey) });
  return '';
}
