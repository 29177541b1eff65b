import {
  productTokens,
  referencesByToken,
  submissionItems,
} from '../../../contracts/ecommerce-set/setReferences';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { textFingerprint } from '../../base/textFingerprint';
import { makeGenerationDraftKey } from '../../tasks/generation-v2/generationDraftKey';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { SetRequestKind } from '../replies/setFailureMessage';
import { type SetSpec, sameSetSpec } from '../requests/EcommerceSetPendingRequest';
import type { SetDesignerState } from './SetDesignerState';

/** How the current form is recognised among the requests that were made from it. */

export function currentSetSpec(state: SetDesignerState, kind: SetRequestKind): SetSpec {
  const { mode, count, ratio, model, resolution, format, references, items } = state;
  const products = productTokens(references);
  return {
    kind,
    mode,
    imageCount: count,
    outputRatio: ratio,
    references: products.length > 0 ? products : references.slice(0, 1).map(({ token }) => token),
    selectedModel: model,
    resolution,
    format,
    items: kind === 'generation' ? items : [],
  };
}

export function sameSpecRunning(state: SetDesignerState, kind: SetRequestKind): boolean {
  const { pending, parked } = state;
  const spec = currentSetSpec(state, kind);
  return (
    pending?.status === 'submitting' ||
    (pending !== null && sameSetSpec(pending, spec)) ||
    parked.some((request) => request.status !== 'completed_analysis' && sameSetSpec(request, spec))
  );
}

/** Every child stores this key, so it holds a fingerprint of the form instead of up to twelve long prompts. */
export function setDraftKey(state: SetDesignerState): string {
  const identities = state.references.map(({ token, asset_id, url, role }) => [token, asset_id, url, role]);
  const form = JSON.stringify([currentSetSpec(state, 'generation'), identities]);
  return makeGenerationDraftKey(['ecommerce_set', state.ownerKey, textFingerprint(form)]);
}

/** Equal for two requests for the same image, also after a restart, when the photos are uploaded anew. */
export function setImageKey({ model, references }: SetDesignerState, item: EcommerceSetItem): string {
  const { ratio, prompt } = item;
  const pictures = referencesByToken(references, item.references).map(({ fileName }) => fileName);
  return makeGenerationDraftKey([
    'ecommerce_set_image',
    textFingerprint(JSON.stringify([model, ratio, prompt, pictures])),
  ]);
}

export const v2ImageRefs = (state: SetDesignerState, item: EcommerceSetItem) =>
  referencesByToken(state.references, item.references).map(({ asset_id, url }) => ({
    role: 'reference_image',
    ...(asset_id ? { asset_id } : { url }),
  }));

/** Recognises the request for an image of the form although earlier versions stored no key with it. */
export function matchesCurrentSetItem(state: SetDesignerState, child: GenerationTask): boolean {
  const { details, regenerateRequest: request } = child;
  if (request?.submitMethod !== 'generation-v2') return false;
  const item = submissionItems(state).find(({ index }) => details?.结果序号 === `${index}/${state.count}`);
  const { workspace, resolution, aspect_ratio, prompt, image_refs = [] } = request.payload;
  return (
    item !== undefined &&
    JSON.stringify([workspace, resolution, aspect_ratio, prompt, image_refs]) ===
      JSON.stringify(['poster', state.resolution, item.ratio, item.prompt, v2ImageRefs(state, item)])
  );
}
