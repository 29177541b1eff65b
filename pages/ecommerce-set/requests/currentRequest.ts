import { defaultSetItems } from '../../../contracts/ecommerce-set/setModes';
import { isSameJson } from '../../../contracts/values/records';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import type { EcommerceSetPendingRequest } from './EcommerceSetPendingRequest';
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

export function endPendingRequest(designer: SetDesigner, request: EcommerceSetPendingRequest): void {
  removePendingSetRequest(request.ownerKey, request.clientRequestId);
  designer.set({ pending: null });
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

/** The form as it was when the request started. An analysis in use stays so while another one of the same runs. */
export function formOfRequest(
  state: SetDesignerState,
  request: EcommerceSetPendingRequest,
): Partial<SetDesignerState> {
  const { mode, imageCount: count, outputRatio: ratio, selectedModel: model, resolution, format } = request;
  const { photos, notes = state.notes } = request;
  const isInUse =
    isSameJson([mode, count, ratio], [state.mode, state.count, state.ratio]) &&
    isSameJson({ photos, notes }, state.analysedFor);
  const plan = isInUse
    ? state
    : { items: defaultSetItems(mode, count, ratio, state.rememberedPrompts), analysisId: '' };
  return {
    mode,
    count,
    ratio,
    model,
    resolution,
    format,
    items: request.items?.length ? request.items : plan.items,
    analysisId: request.analysisId ?? plan.analysisId,
    notes,
  };
}
