import {
  defaultSetItems,
  defaultSetRatio,
  SET_COUNT_CHOICES,
  type SetMode,
} from '../../../contracts/ecommerce-set/setModes';
import type { SetDesignerState } from './SetDesignerState';
import { differsFromAnalysis } from './setDraft';

/** What belongs to one kind of set, and comes back with it. */
export type ModePlan = Pick<
  SetDesignerState,
  | 'ratio'
  | 'items'
  | 'hiddenItems'
  | 'analysisId'
  | 'analysisPrompts'
  | 'analysedFor'
  | 'lastOrder'
  | 'takenAt'
>;

const newPlan = (mode: SetMode): ModePlan => ({
  ratio: defaultSetRatio(mode),
  items: [],
  hiddenItems: [],
  analysisId: '',
  analysisPrompts: {},
  analysedFor: null,
  lastOrder: null,
  takenAt: {},
});

function shownPlan(state: SetDesignerState): ModePlan {
  const { ratio, items, hiddenItems, analysisId, analysisPrompts, analysedFor, lastOrder, takenAt } = state;
  return { ratio, items, hiddenItems, analysisId, analysisPrompts, analysedFor, lastOrder, takenAt };
}

/** Earlier versions stored plans without all fields. */
export const planOf = (state: SetDesignerState, mode: SetMode): ModePlan =>
  mode === state.mode ? shownPlan(state) : { ...newPlan(mode), ...state.otherPlan };

/** The form with another plan for one kind of set, whether or not it is shown. */
export const withPlan = (
  state: SetDesignerState,
  mode: SetMode,
  plan: ModePlan,
): Partial<SetDesignerState> =>
  mode === state.mode ? withModeAndCount({ ...state, ...plan }, mode, state.count) : { otherPlan: plan };

/** Those of all twelve images, also while fewer are shown. */
export const allPrompts = ({ items, hiddenItems }: Pick<ModePlan, 'items' | 'hiddenItems'>): string[] =>
  SET_COUNT_CHOICES.map(
    (index) => [...items, ...hiddenItems].find((item) => item.index === index)?.prompt ?? '',
  );

/** Notes when rows were ordered, so that an analysis that began before leaves them alone. */
export const withRowsTaken = ({ takenAt }: ModePlan, indexes: readonly number[], at: number) => ({
  takenAt: { ...takenAt, ...Object.fromEntries(indexes.map((index) => [index, at])) },
});

/** The form with another kind of set, or another number of images. Fewer hide the last rows, more show them again. */
export function withModeAndCount(state: SetDesignerState, mode: SetMode, count: number) {
  const plan = planOf(state, mode);
  const written = [...plan.items, ...plan.hiddenItems].filter(({ prompt }) => prompt.trim());
  return {
    ...plan,
    mode,
    count,
    otherPlan: mode === state.mode ? state.otherPlan : shownPlan(state),
    isStale: plan.analysisId !== '' && differsFromAnalysis(state, plan.analysedFor),
    // A prompt was written for its image type, which another count would give to another row.
    items: defaultSetItems(mode, count, plan.ratio).map(
      (item) => written.find(({ index }) => index === item.index) ?? item,
    ),
    hiddenItems: written.filter(({ index }) => index > count),
  };
}
