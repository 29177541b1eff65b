import { isSameJson } from '../../../contracts/values/records';
import { withAllPhotos, withReferences } from '../form/renamePhotos';
import type { EcommerceSetAnalysis } from '../replies/readSetAnalysis';
import { planOf, withPlan, withRowsTaken } from '../state/modePlans';
import type { SetDesignerState } from '../state/SetDesignerState';
import { differsFromAnalysis, photosOf, showsOtherProduct } from '../state/setDraft';
import { isCurrentRequest } from './currentRequest';
import type { EcommerceSetPendingRequest } from './EcommerceSetPendingRequest';

/** The photos that an analysis of the form is asked about, for `renameAsked`. Forgets analyses that are over. */
export const withAskedPhotos = ({ askedPhotos, parked, references }: SetDesignerState, id: string) => ({
  ...Object.fromEntries(
    Object.entries(askedPhotos).filter(([other]) =>
      parked.some(({ clientRequestId }) => clientRequestId === other),
    ),
  ),
  [id]: references.map(({ token }) => `/${token}`).join(''),
});

/** Texts of an analysis count the photos as they were when it was asked for. */
function renameAsked(
  { askedPhotos }: SetDesignerState,
  { clientRequestId }: EcommerceSetPendingRequest,
): (text: string) => string {
  const names = askedPhotos[clientRequestId]?.split('/') ?? [];
  return (text) => text.replace(/@图片(\d+)/g, (token, number) => names[number] ?? token);
}

/**
 * Puts the prompts of an analysis into the rows of its kind of set, as the form is now. A row keeps what was written or
 * ordered since the analysis began, and the prompt of a later analysis. A text says why no row was left for them.
 */
export function withAnalysis(
  state: SetDesignerState,
  request: EcommerceSetPendingRequest,
  analysis: EcommerceSetAnalysis,
): Partial<SetDesignerState> | string {
  const { mode, startedAt, photos = photosOf(state.references) } = request;
  const all = withAllPhotos(state);
  const rename = renameAsked(all, request);
  const prompts = request.prompts?.map(rename) ?? [];
  const notes = request.notes === undefined ? all.notes : rename(request.notes);
  const items = analysis.items.map((item) => ({
    ...item,
    prompt: rename(item.prompt),
    references: item.references.map(rename).filter(Boolean),
  }));
  const plan = planOf(all, mode);
  const rows = [...plan.items, ...plan.hiddenItems].filter(({ prompt }) => prompt.trim());
  // Earlier versions parked an analysis for an order without noting its rows.
  const isOrdered = !request.prompts && !isCurrentRequest(state, request);
  const isTaken = (index: number) => isOrdered || (plan.takenAt[index] ?? 0) > startedAt;
  const isWritten = (index: number, prompt: string) => {
    const before = prompts[index - 1];
    const isChanged = before !== undefined && prompt.trim() !== before.trim();
    return isChanged && prompt !== plan.analysisPrompts[index];
  };
  const kept = rows.filter(({ index, prompt }) => isTaken(index) || isWritten(index, prompt));
  if (showsOtherProduct(state, photos) && (kept.length > 0 || !isCurrentRequest(state, request)))
    return '商品图已更换';
  const filled = items.filter(({ index }) => !kept.some((row) => row.index === index));
  if (filled.length === 0) return '提示词已改过或已用于生成';

  // With more images, the rows of an earlier analysis would describe another product.
  const isOfOtherPhotos = plan.analysisId !== '' && !isSameJson(plan.analysedFor?.photos, photos);
  const filledIndexes = filled.map(({ index }) => index);
  const others = (isOfOtherPhotos ? kept : rows).filter(({ index }) => !filledIndexes.includes(index));
  const arrived = Object.fromEntries(filled.map(({ index, prompt }) => [index, prompt]));
  const changes = withPlan(all, mode, {
    ...plan,
    ...withRowsTaken(plan, filledIndexes, startedAt),
    items: [...others, ...filled],
    hiddenItems: [],
    analysisPrompts: { ...plan.analysisPrompts, ...arrived },
    // It also decides which photos are sent with each prompt, so images that were ordered would look new.
    ...(!kept.some(({ index }) => isTaken(index)) && {
      analysisId: analysis.analysis_id,
      analysedFor: { photos, notes },
    }),
  });
  const next = { ...changes, ...withReferences({ ...all, ...changes }, state.references) };
  const { analysisId, analysedFor } = { ...state, ...next };
  return { ...next, isStale: analysisId !== '' && differsFromAnalysis(next, analysedFor) };
}
