import { isSameJson } from '../../../contracts/values/records';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import type { EcommerceSetPendingRequest } from './EcommerceSetPendingRequest';
import { unparkSetRequest } from './parkedSetRequests';
import { removePendingSetRequest, replacePendingSetRequest } from './pendingSetRequests';

/** The one analysis or retired generation that the page follows. Each change is stored before it is shown. */

export function updatePendingRequest(
  designer: SetDesigner,
  request: EcommerceSetPendingRequest,
  changes: Partial<EcommerceSetPendingRequest> = {},
): EcommerceSetPendingRequest {
  const pending = { ...request, ...changes };
  if (isSameJson(pending, designer.state.pending)) return pending;
  // Guarded by the id: the page of the other market may have parked this request and stored its own.
  replacePendingSetRequest(pending);
  designer.set({ pending });
  return pending;
}

/** Otherwise it is parked, or followed by the page of the other market. */
export const isCurrentRequest = (
  { pending }: SetDesignerState,
  { clientRequestId }: EcommerceSetPendingRequest,
): boolean => pending?.clientRequestId === clientRequestId;

export function endPendingRequest(designer: SetDesigner, request: EcommerceSetPendingRequest): void {
  removePendingSetRequest(request.ownerKey, request.clientRequestId);
  // The page of the other market parks it, too.
  unparkSetRequest(request);
  if (isCurrentRequest(designer.state, request)) designer.set({ pending: null });
}

/** A generation that isn't on screen only updates its record. */
export const isForegroundRequest = (
  { currentSetId }: SetDesignerState,
  { kind, localTaskId }: EcommerceSetPendingRequest,
): boolean => kind === 'analysis' || !currentSetId || currentSetId === localTaskId;

export function sayWaiting(designer: SetDesigner, request: EcommerceSetPendingRequest, text: string): void {
  if (isForegroundRequest(designer.state, request)) {
    designer.say(text, request.kind === 'analysis' ? 'analyzing' : 'generating');
  }
}
