import { isSetModel, type SetModel, setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import {
  defaultSetItems,
  defaultSetRatio,
  isSetMode,
  MAX_SET_COUNT,
  type SetMode,
} from '../../../contracts/ecommerce-set/setModes';
import { isEcommerceSetCount } from '../../../contracts/legacy/ecommerceSetBodies';
import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import { allPrompts } from '../state/modePlans';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { DRAFT_RESTORED_MESSAGE } from '../state/setMessages';
import { withNextProduct } from './renamePhotos';

const ECOMMERCE_SET_PROMPTS_KEY = 'orvx.ecommerce-set.prompt-draft.v1';

interface EcommerceSetPromptDraft {
  version: 1;
  mode: SetMode;
  count: number;
  model: SetModel;
  /** Always twelve, the first image's first. */
  prompts: string[];
  /** Earlier versions stored none, or not all of its fields. */
  form?: DraftForm;
}

/**
 * What else decides the requests: with the same photos, the form must ask for the same images after a restart. And the set
 * that is shown beside them.
 */
const FORM_FIELDS = [
  'ratio',
  'resolution',
  'format',
  'notes',
  'items',
  'hiddenItems',
  'otherPlan',
  'analysisId',
  'analysisPrompts',
  'analysedFor',
  'lastOrder',
  'takenAt',
  'askedPhotos',
  'photoRoles',
  'currentSetId',
] as const;
type DraftForm = Pick<SetDesignerState, 'items'> &
  Partial<Pick<SetDesignerState, (typeof FORM_FIELDS)[number]>>;

const formOf = (state: SetDesignerState): DraftForm =>
  Object.fromEntries(FORM_FIELDS.map((name) => [name, state[name]])) as unknown as DraftForm;

const isDraftForm = (form: unknown, count: number): form is DraftForm => {
  const { items } = asPlainObject(form);
  return Array.isArray(items) && items.length === count;
};

function loadSetPromptDraft(key: string): EcommerceSetPromptDraft | null {
  try {
    const { version, mode, count, model, prompts, form } = asPlainObject(
      JSON.parse(surroundings.storage.getItem(key) ?? 'null'),
    );
    const hasPrompts =
      Array.isArray(prompts) &&
      prompts.length === MAX_SET_COUNT &&
      prompts.every((prompt) => typeof prompt === 'string');
    const isValid = version === 1 && isSetMode(mode) && isEcommerceSetCount(count) && isSetModel(model);
    if (!isValid || !hasPrompts) return null;
    return { version, mode, count, model, prompts, ...(isDraftForm(form, count) && { form }) };
  } catch {
    return null;
  }
}

function draftOf(shown: SetDesignerState): EcommerceSetPromptDraft {
  const state = withNextProduct(shown);
  const { mode, count, model } = state;
  return { version: 1, mode, count, model, prompts: allPrompts(state), form: formOf(state) };
}

function restoreDraft(designer: SetDesigner, draft: EcommerceSetPromptDraft): void {
  const { mode, count, model, prompts, form } = draft;
  const usual = defaultSetRatio(mode);
  const ratio = setRatiosForModel(model, {}).includes(usual) ? usual : '1:1';
  const typed = prompts.map((prompt, place) => ({ index: place + 1, prompt }));
  const items = defaultSetItems(mode, count, ratio, typed);
  const hiddenItems = defaultSetItems(mode, MAX_SET_COUNT, ratio, typed).slice(count);
  designer.set({ mode, count, model, ratio, items, hiddenItems, ...form });
  if (prompts.some((prompt) => prompt.trim())) designer.say(DRAFT_RESTORED_MESSAGE);
}

/**
 * Restores the typed prompts of this account and market, and stores every later change. It also does so while a
 * request is pending: that request may fail, and must not take the prompts with it. Returns its stop.
 */
export function keepPromptDraft(designer: SetDesigner): () => void {
  const key = `${scopedStorageKey(ECOMMERCE_SET_PROMPTS_KEY, designer.scope)}:${designer.businessMode}`;
  const draft = loadSetPromptDraft(key);
  if (draft) restoreDraft(designer, draft);
  return designer.store.subscribe((state, before) => {
    if (state.model !== before.model || FORM_FIELDS.some((name) => state[name] !== before[name])) {
      writeIfRoom(key, JSON.stringify(draftOf(state)));
    }
  });
}
