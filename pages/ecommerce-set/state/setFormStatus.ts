import { NARROW_SET_RATIOS, setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import { BASE_SET_COUNTS } from '../../../contracts/ecommerce-set/setModes';
import {
  productTokens,
  submissionItems,
  unresolvedReferenceTokens,
} from '../../../contracts/ecommerce-set/setReferences';
import { isUsableItemPrompt } from '../../../contracts/legacy/ecommerceSetPrompts';
import { draftHasSentRequest, pendingTasksForDraft } from '../../tasks/generation-v2/generationDraftKey';
import { isSent, isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { REQUEST_NOT_FOUND } from '../../tasks/records/requestStage';
import { repeatsUnanswered } from '../../tasks/records/unansweredRequests';
import type { SetDesignerState } from './SetDesignerState';
import { matchesCurrentSetItem, sameSpecRunning, setDraftKey, setImageKey } from './setDraft';

export function pageBusy({ pending, redoing, poster, wholeSet, submissionGuard }: SetDesignerState): boolean {
  const isSending = pending ? pending.status === 'submitting' : submissionGuard !== '';
  return isSending || redoing.length > 0 || poster.busy || wholeSet.busy;
}

function formChecks(state: SetDesignerState) {
  const { model, ratio, count, capabilities, references, items } = state;
  const analysisCounts: readonly number[] =
    model === 'image_gpt_2_5'
      ? state.wholeSet.capability.countOptions
      : (capabilities[model]?.counts ?? BASE_SET_COUNTS);
  const analysesFewRatios = model === 'image_nanoBanana2_1' || model === 'image_vessa2_5';
  const indexes = Array.from({ length: count }, (_, place) => place + 1);
  return {
    hasProduct: productTokens(references).length > 0,
    analysisCountOk: analysisCounts.includes(count),
    ratioOk: setRatiosForModel(model, capabilities).includes(ratio),
    analysisRatioOk: !analysesFewRatios || NARROW_SET_RATIOS.includes(ratio),
    resolutionOk: model !== 'image_gpt' || state.resolution === '1K',
    allUploaded: references.every(({ asset_id }) => asset_id),
    /** Both joined as the screen lists them; empty when there are none. */
    missingPrompts: indexes
      .filter((index) => !isUsableItemPrompt(items.find((item) => item.index === index)?.prompt ?? ''))
      .join('、'),
    unresolvedTokens: unresolvedReferenceTokens(state).join('、'),
  };
}

/** Whether the form asks again for an image whose earlier request may still be running or charged. */
function repeatsSentRequest(state: SetDesignerState, draftKey: string): boolean {
  const { pending } = state.poster;
  const imageKeys = submissionItems(state).map((item) => setImageKey(state, item));
  // Only the cards are told that a request never arrived.
  const lost = new Set(state.records.flatMap(({ id, message }) => (message === REQUEST_NOT_FOUND ? id : [])));
  const mayArrive = ({ id }: GenerationTask) => !lost.has(id);
  const hasNoKey = (child: GenerationTask) => isSent(child) && !child.details?.generationDraftKey;
  return (
    draftHasSentRequest(pending, draftKey) ||
    repeatsUnanswered(imageKeys, [...pending, ...state.records].filter(mayArrive)) ||
    pending.some((child) => hasNoKey(child) && matchesCurrentSetItem(state, child))
  );
}

function computeStatus(state: SetDesignerState) {
  const { poster, isUploading } = state;
  const checks = formChecks(state);
  const isV2 = state.model === 'image_gpt_2_5';
  const draftKey = setDraftKey(state);
  const isDraftSent = repeatsSentRequest(state, draftKey);
  const canContinueSet = isV2 && pendingTasksForDraft(poster.pending, draftKey).some(isUnsent);
  const isBusy = pageBusy(state);
  const isReady = checks.hasProduct && checks.ratioOk && !isUploading && !isBusy;
  const isComplete =
    !checks.missingPrompts &&
    !checks.unresolvedTokens &&
    checks.allUploaded &&
    checks.resolutionOk &&
    !state.isStale &&
    (!isV2 || poster.capability.available);
  return {
    ...checks,
    isBusy,
    isDraftSent,
    canContinueSet,
    canAnalyse:
      isReady && checks.analysisCountOk && checks.analysisRatioOk && !sameSpecRunning(state, 'analysis'),
    canGenerate:
      !isDraftSent &&
      !sameSpecRunning(state, 'generation') &&
      ((canContinueSet && !poster.busy) || (isReady && isComplete)),
  };
}

const cache = new WeakMap<SetDesignerState, ReturnType<typeof computeStatus>>();

/** What the form allows and what it lacks. Every value is primitive, so a shallow comparison detects a change. */
export function setFormStatus(state: SetDesignerState) {
  const status = cache.get(state) ?? computeStatus(state);
  cache.set(state, status);
  return status;
}
