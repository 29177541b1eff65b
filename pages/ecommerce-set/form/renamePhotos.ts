import type { EcommerceSetReference } from '../../../contracts/ecommerce-set/setReferences';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { renumberReferenceTokens } from '../../forms/composer/referenceTokens';
import { allPrompts, type ModePlan } from '../state/modePlans';
import type { SetDesignerState } from '../state/SetDesignerState';

type References = readonly EcommerceSetReference[];
type Change = (text: string) => string;

const inRecord = <Key extends string | number>(texts: Readonly<Record<Key, string>>, change: Change) =>
  Object.fromEntries(Object.entries<string>(texts).map(([key, text]) => [key, change(text)])) as Record<
    Key,
    string
  >;

function inPlan(
  plan: Pick<ModePlan, 'items' | 'hiddenItems' | 'analysisPrompts' | 'analysedFor'>,
  change: Change,
) {
  const { items, hiddenItems, analysisPrompts, analysedFor } = plan;
  const inRows = (rows: readonly EcommerceSetItem[]) =>
    rows.map((row) => ({
      ...row,
      prompt: change(row.prompt),
      references: row.references.map(change).filter(Boolean),
    }));
  return {
    items: inRows(items),
    hiddenItems: inRows(hiddenItems),
    analysisPrompts: inRecord(analysisPrompts, change),
    analysedFor: analysedFor && { ...analysedFor, notes: change(analysedFor.notes) },
  };
}

/** All texts that name photos by their places. */
const inAll = (state: SetDesignerState, change: Change) => ({
  ...inPlan(state, change),
  otherPlan: state.otherPlan && { ...state.otherPlan, ...inPlan(state.otherPlan, change) },
  notes: change(state.notes),
  askedPhotos: inRecord(state.askedPhotos, change),
});

function textsOf(state: SetDesignerState): string[] {
  const texts: string[] = [];
  inAll(state, (text) => {
    texts.push(text);
    return text;
  });
  return texts;
}

/** Whether a text names a photo that nothing would take the place of: the next product photo does. */
export function isNameLost(state: SetDesignerState, { token, role }: EcommerceSetReference): boolean {
  const { notes, otherPlan, references } = state;
  const texts = [notes, ...allPrompts(state), ...(otherPlan ? allPrompts(otherPlan) : [])];
  return role !== 'product' && references.length > 1 && texts.some((text) => text.includes(token));
}

const asNamed = ({ id, token }: EcommerceSetReference) => ({ id, label: token, insertedToken: token });
const rename = (text: string, before: References, after: References): string =>
  renumberReferenceTokens(text, before.map(asNamed), after.map(asNamed));

/**
 * The form with other photos: its texts go on naming the same ones. Those that a deletion has changed, and nobody since,
 * name a photo again that comes back with its id.
 */
export function withReferences(state: SetDesignerState, references: References) {
  const before = state.references;
  const isDeletion = references.length < before.length;
  const deletions = isDeletion
    ? [...state.deletions, { references: before, texts: textsOf(state) }]
    : state.deletions;
  // With none left, the texts count the places of the next ones, as after a restart.
  const named = references.length > 0 ? references : (deletions[0]?.references ?? []);
  // The earliest names of a text count.
  const known = new Map(
    deletions
      .toReversed()
      .flatMap((old) =>
        old.texts.map((text) => [rename(text, old.references, before), rename(text, old.references, named)]),
      ),
  );
  // Also the row of a prompt that was nothing but a name.
  known.set('', '');
  return {
    references,
    deletions: references.length > 0 ? deletions : [],
    ...inAll(state, (text) => known.get(text) ?? rename(text, before, named)),
  };
}
