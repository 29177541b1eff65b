import { SET_MODES, type SetMode } from '../../../contracts/ecommerce-set/setModes';
import {
  type EcommerceSetReference,
  productTokens,
  promptReferenceTokens,
  renumberReferences,
  type UnnumberedReference,
} from '../../../contracts/ecommerce-set/setReferences';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { renumberReferenceTokens } from '../../forms/composer/referenceTokens';
import { allPrompts, type ModePlan } from '../state/modePlans';
import type { SetDesignerState } from '../state/SetDesignerState';

type References = readonly EcommerceSetReference[];
/** `place`: where the text stands, since several can be the same. */
type Change = (text: string, place: string) => string;

const inRecord = <Key extends string | number>(
  texts: Readonly<Record<Key, string>>,
  name: string,
  change: Change,
) =>
  Object.fromEntries(
    Object.entries<string>(texts).map(([key, text]) => [key, change(text, `${name} ${key}`)]),
  ) as Record<Key, string>;

function inPlan(
  plan: Pick<ModePlan, 'items' | 'hiddenItems' | 'analysisPrompts' | 'analysedFor'>,
  mode: SetMode | undefined,
  change: Change,
) {
  const { items, hiddenItems, analysisPrompts, analysedFor } = plan;
  const inRows = (rows: readonly EcommerceSetItem[]) =>
    rows.map((row) => ({
      ...row,
      prompt: change(row.prompt, `${mode} prompt ${row.index}`),
      references: promptReferenceTokens(change(row.references.join(''), `${mode} photos ${row.index}`)),
    }));
  return {
    items: inRows(items),
    hiddenItems: inRows(hiddenItems),
    analysisPrompts: inRecord(analysisPrompts, `${mode} analysis`, change),
    analysedFor: analysedFor && { ...analysedFor, notes: change(analysedFor.notes, `${mode} notes`) },
  };
}

/** All texts that name photos by their places. */
function inAll(state: SetDesignerState, change: Change) {
  const { mode, otherPlan, notes, askedPhotos } = state;
  const otherMode = SET_MODES.find((other) => other !== mode);
  return {
    ...inPlan(state, mode, change),
    otherPlan: otherPlan && { ...otherPlan, ...inPlan(otherPlan, otherMode, change) },
    notes: change(notes, 'notes'),
    askedPhotos: inRecord(askedPhotos, 'asked', change),
  };
}

/** Whether a text names a photo that nothing would take the place of: the next product photo does that of the only one. */
export function isNameLost(state: SetDesignerState, { token, role }: EcommerceSetReference): boolean {
  const { notes, otherPlan, references } = state;
  const texts = [notes, ...allPrompts(state), ...(otherPlan ? allPrompts(otherPlan) : [])];
  const isOnlyProduct = role === 'product' && productTokens(references).length === 1;
  return !isOnlyProduct && references.length > 1 && texts.some((text) => text.includes(token));
}

const byToken = ({ id, token }: EcommerceSetReference) => ({ id, label: token, insertedToken: token });
const byId = ({ id }: UnnumberedReference) => ({ id, label: id, insertedToken: `<${id}>` });

/** The photos with those that were deleted since the last order, as they were then. */
export const withDeletedPhotos = ({
  references,
  deleted,
}: SetDesignerState): readonly UnnumberedReference[] =>
  deleted?.photos.map((old) => references.find(({ id }) => id === old.id) ?? old) ?? references;

/**
 * The form with other photos: its texts go on naming the same ones. Those that a deletion has changed, and nobody since,
 * name a photo again that comes back with its id. `all`: see `withDeletedPhotos`.
 */
export function withReferences(
  state: SetDesignerState,
  references: References,
  all = withDeletedPhotos(state),
) {
  const before = state.references.map(byToken);
  const ids = withDeletedPhotos(state).map(byId);
  // With none left, the texts count the places of the next ones, as after a restart.
  const after = (references.length > 0 ? references : renumberReferences(all)).map(byToken);
  const texts: Record<string, string> = {};
  const changes = inAll(state, (text, place) => {
    const known = state.deleted?.texts[place] ?? '';
    const isUnedited = renumberReferenceTokens(known, ids, before) === text;
    const full = renumberReferenceTokens(isUnedited ? known : text, before, ids);
    texts[place] = full;
    return renumberReferenceTokens(full, all.map(byId), after);
  });
  return { references, deleted: references.length > 0 ? { photos: all, texts } : null, ...changes };
}

/** The form as if no photo had been deleted since the last order. */
export const withAllPhotos = (state: SetDesignerState): SetDesignerState => ({
  ...state,
  ...withReferences(state, renumberReferences(withDeletedPhotos(state))),
});

/** The form as it is stored: a restart takes the photos, and without a product photo, the next one is still to come. */
export function withNextProduct(state: SetDesignerState): SetDesignerState {
  const { references } = state;
  if (productTokens(references).length > 0) return state;
  const next = withDeletedPhotos(state).filter(
    (photo) => photo.role === 'product' || references.some(({ id }) => id === photo.id),
  );
  return { ...state, ...withReferences(state, renumberReferences(next)) };
}
