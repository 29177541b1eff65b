import { defaultSetItems, defaultSetRatio, type SetMode } from '../../../contracts/ecommerce-set/setModes';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import type { SetDesignerState } from './SetDesignerState';
import { differsFromAnalysis } from './setDraft';

/** What belongs to one kind of set, and comes back with it. */
export type ModePlan = Pick<
  SetDesignerState,
  'ratio' | 'items' | 'hiddenItems' | 'analysisId' | 'analysisPrompts' | 'analysedFor' | 'lastOrder'
>;

const newPlan = (mode: SetMode): ModePlan => ({
  ratio: defaultSetRatio(mode),
  items: [],
  hiddenItems: [],
  analysisId: '',
  analysisPrompts: {},
  analysedFor: null,
  lastOrder: null,
});

/** The form with another kind of set, or another number of images. Fewer hide the last rows, more show them again. */
export function withModeAndCount(state: SetDesignerState, mode: SetMode, count: number) {
  const { ratio, items, hiddenItems, analysisId, analysisPrompts, analysedFor, lastOrder } = state;
  const analysis = { analysisId, analysisPrompts, analysedFor };
  const shown: ModePlan = { ratio, items, hiddenItems, ...analysis, lastOrder };
  const isOther = mode !== state.mode;
  const plan = isOther ? (state.otherPlan ?? newPlan(mode)) : shown;
  const written = [...plan.items, ...plan.hiddenItems].filter(({ prompt }) => prompt.trim());
  return {
    ...plan,
    mode,
    count,
    otherPlan: isOther ? shown : state.otherPlan,
    isStale: plan.analysisId !== '' && differsFromAnalysis(state, plan.analysedFor),
    // A prompt was written for its image type, which another count would give to another row.
    items: defaultSetItems(mode, count, plan.ratio).map(
      (item) => written.find(({ index }) => index === item.index) ?? item,
    ),
    hiddenItems: written.filter(({ index }) => index > count),
  };
}

/** All rows with one ratio, also those that are hidden. */
export function withRatio({ items, hiddenItems }: Pick<ModePlan, 'items' | 'hiddenItems'>, ratio: string) {
  const change = (rows: readonly EcommerceSetItem[]) => rows.map((item) => ({ ...item, ratio }));
  return { ratio, items: change(items), hiddenItems: change(hiddenItems) };
}
