import { choosesFormat } from '../../../contracts/ecommerce-set/setModels';
import {
  type EcommerceSetReference,
  productTokens,
  submissionItems,
} from '../../../contracts/ecommerce-set/setReferences';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { recordText } from '../../../contracts/values/fieldText';
import { isUnsent } from '../../tasks/generation-v2/PendingImageRequest';
import { type OrderPlan, planOrder } from '../../tasks/generation-v2/planOrder';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { isOfPage, pageHistory } from '../../tasks/records/generationTaskStore';
import { requestKey } from '../../tasks/records/requestKey';
import { asSent, setImageRequest, withOwnPictures } from '../generation/setImageRequest';
import { imageNumberOf, parentIdOf, SET_PAGE } from '../records/setRecords';
import { isOfMarket, type SetSpec, sameSetSpec } from '../requests/EcommerceSetPendingRequest';
import type { AnalysisBasis, SetDesignerState } from './SetDesignerState';

/** How the current form is recognised among the requests that were made from it. */

export function currentSetSpec(state: SetDesignerState, kind: SetSpec['kind']): SetSpec {
  const { mode, count, ratio, model, resolution, format, references, notes, items } = state;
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
    ...(kind === 'analysis' && { photos: photosOf(references), notes }),
  };
}

/** What an analysis depends on in the references, in their order. Equal for photos that are uploaded again. */
export const photosOf = (references: readonly EcommerceSetReference[]): string[] =>
  references.map(({ role, file }) => `${role === 'product' ? role : 'reference'} ${file}`);

/** Whether none of the product photos is among these. A form without any, as after a restart, shows no other product. */
export function showsOtherProduct(
  { references }: Pick<SetDesignerState, 'references'>,
  photos: readonly string[],
): boolean {
  const products = photosOf(references.filter(({ role }) => role === 'product'));
  return products.length > 0 && !products.some((photo) => photos.includes(photo));
}

export function sameSpecRunning(state: SetDesignerState, kind: SetSpec['kind']): boolean {
  const { pending, parked } = state;
  const spec = currentSetSpec(state, kind);
  return (
    pending?.status === 'submitting' ||
    (pending !== null && sameSetSpec(pending, spec)) ||
    parked.some(
      (request) =>
        request.status !== 'completed_analysis' && isOfMarket(state, request) && sameSetSpec(request, spec),
    )
  );
}

/** Photos that are still missing, as after a restart, don't contradict the analysis. */
export const differsFromAnalysis = (
  { references, notes }: Pick<SetDesignerState, 'references' | 'notes'>,
  basis: AnalysisBasis | null,
): boolean =>
  !basis ||
  notes !== basis.notes ||
  photosOf(references).some((photo, place) => photo !== basis.photos[place]);

/** The same reference before it is uploaded, or after it was uploaded anew. */
const asFile = (reference: EcommerceSetReference): EcommerceSetReference => ({
  ...reference,
  asset_id: undefined,
  image_id: undefined,
  url: reference.file,
});

const historyOf = ({ businessMode, records }: SetDesignerState): GenerationTask[] =>
  pageHistory(SET_PAGE, businessMode, records.filter(isOfPage(SET_PAGE, businessMode)));

/**
 * The key of an item's request. Photos that were renumbered make no other image, but earlier versions counted the other
 * photos, too: their key comes first where it differs.
 */
function keysOfItem(state: SetDesignerState, ordered: EcommerceSetItem): string[] {
  const all = state.references.map(asFile);
  const own = withOwnPictures(ordered, all);
  const keyOf = ({ item, references }: typeof own) =>
    requestKey((id) => setImageRequest({ ...state, references }, item, id));
  const isSame = own.item.references.join() === ordered.references.join();
  return [keyOf({ item: ordered, references: all }), ...(isSame ? [] : [keyOf(own)])];
}

function keysOf(state: SetDesignerState): string[] {
  const keys = submissionItems(state).map((item) => keysOfItem(state, item));
  const history = keys.some(({ length }) => length > 1) ? historyOf(state) : [];
  const known = new Set(history.map(({ details }) => details?.pictureKey));
  return keys.map(([key = '', own = key]) => (known.has(key) ? key : own));
}

/** One key for each image. Images with the same prompt are wanted several times, so each has its own. */
export function setImageKeys(state: SetDesignerState): string[] {
  const keys = keysOf(state);
  return keys.map((key, place) => {
    const earlier = keys.slice(0, place).filter((other) => other === key).length;
    return key && earlier > 0 ? `${key} ${earlier + 1}` : key;
  });
}

const withRow = (state: SetDesignerState, index: number): SetDesignerState => ({
  ...state,
  items: state.items.filter((item) => item.index === index),
});

/** Whether a row has the prompt of a stored request. Which photos were sent is unknown after a restart has taken them. */
export function hasPromptOf(state: SetDesignerState, index: number, task: GenerationTask): boolean {
  const { selectedClientModel = '', regenerateRequest } = task;
  const { references } = state;
  if (references.length > 0 && asksForImageOf(state, index, task)) return true;
  const [item] = submissionItems(withRow(state, index));
  const comparable = (prompt: string) => (references.length > 0 ? prompt : prompt.replace(/@图片\d+/g, '@'));
  return (
    item !== undefined &&
    comparable(asSent(selectedClientModel, item, references).item.prompt.trim()) ===
      comparable(recordText(regenerateRequest?.payload, ['prompt']))
  );
}

/** Whether a row with its prompt asks for the image of a stored request. Photos that a restart has taken are no change. */
export function asksForImageOf(
  state: SetDesignerState,
  index: number,
  { selectedClientModel, details = {} }: GenerationTask,
): boolean {
  const { model, ratio, resolution, format, references } = state;
  if (references.length > 0) {
    const [item] = submissionItems(withRow(state, index));
    return (
      item !== undefined && keysOfItem(state, item).some((key) => key === details.pictureKey?.split(' ')[0])
    );
  }
  const hasFormat = !choosesFormat(model) || details.格式 === format;
  return (
    selectedClientModel === model && details.比例 === ratio && details.分辨率 === resolution && hasFormat
  );
}

export const productPhotoOf = ({ references }: Pick<SetDesignerState, 'references'>): string =>
  references.find(({ role }) => role === 'product')?.file ?? '';

export interface SetOrderPlan extends OrderPlan {
  /** The set to which the image belongs, where only one is ordered. */
  setId?: string;
}

/** What a press of the generate button asks for, or with a number that of this one image. */
export function planSet(state: SetDesignerState, index?: number): SetOrderPlan {
  const { poster, references } = state;
  // Without photos, only what the form shows is continued.
  const isShown = (entry: GenerationTask) => {
    const number = imageNumberOf(entry);
    return hasPromptOf(state, number, entry) && asksForImageOf(state, number, entry);
  };
  const journal = poster.pending.filter(
    (entry) => references.length > 0 || !isUnsent(entry) || isShown(entry),
  );
  const requests = [journal, historyOf(state)] as const;
  const keys = setImageKeys(state);
  return index
    ? { ...planOrder(keys.slice(index - 1, index), ...requests), setId: state.lastOrder?.setId }
    : planOrder(keys, ...requests, references.length === 0);
}

/** The images of the last order that were never sent, and in whose place the form's images in these rows come. */
export function replacedImages(state: SetDesignerState, rows: readonly number[]): string[] {
  const { lastOrder, poster } = state;
  if (lastOrder?.photo !== productPhotoOf(state)) return [];
  const keys = setImageKeys(state);
  return poster.pending
    .filter((entry) => isUnsent(entry) && parentIdOf(entry) === lastOrder.setId)
    .filter((entry) => rows.includes(imageNumberOf(entry)))
    .flatMap(({ details }) => details?.pictureKey ?? [])
    .filter((key) => !keys.includes(key));
}
