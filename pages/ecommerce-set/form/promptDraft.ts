import { isSetModel, type SetModel, setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import {
  defaultSetItems,
  defaultSetRatio,
  isSetMode,
  MAX_SET_COUNT,
  SET_COUNT_CHOICES,
  type SetMode,
} from '../../../contracts/ecommerce-set/setModes';
import { isEcommerceSetCount } from '../../../contracts/legacy/ecommerceSetBodies';
import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { surroundings } from '../../base/surroundings';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';

const ECOMMERCE_SET_PROMPTS_KEY = 'orvx.ecommerce-set.prompt-draft.v1';

interface EcommerceSetPromptDraft {
  version: 1;
  mode: SetMode;
  count: number;
  model: SetModel;
  /** Always twelve, the first image's first. */
  prompts: string[];
}

function loadSetPromptDraft(key: string): EcommerceSetPromptDraft | null {
  try {
    const { version, mode, count, model, prompts } = asPlainObject(
      JSON.parse(surroundings.storage.getItem(key) ?? 'null'),
    );
    const hasPrompts =
      Array.isArray(prompts) &&
      prompts.length === MAX_SET_COUNT &&
      prompts.every((prompt) => typeof prompt === 'string');
    const isValid = version === 1 && isSetMode(mode) && isEcommerceSetCount(count) && isSetModel(model);
    return isValid && hasPrompts ? { version, mode, count, model, prompts } : null;
  } catch {
    return null;
  }
}

function draftOf({
  mode,
  count,
  model,
  items,
  rememberedPrompts,
}: SetDesignerState): EcommerceSetPromptDraft {
  const known = [...items, ...rememberedPrompts];
  const prompts = SET_COUNT_CHOICES.map(
    (index) => known.find((entry) => entry.index === index)?.prompt ?? '',
  );
  return { version: 1, mode, count, model, prompts };
}

function restoreDraft(designer: SetDesigner, { mode, count, model, prompts }: EcommerceSetPromptDraft): void {
  const usual = defaultSetRatio(mode);
  const ratio = setRatiosForModel(model, {}).includes(usual) ? usual : '1:1';
  const rememberedPrompts = prompts.map((prompt, place) => ({ index: place + 1, prompt }));
  const items = defaultSetItems(mode, count, ratio, rememberedPrompts);
  designer.set({ mode, count, model, ratio, rememberedPrompts, items });
  if (prompts.some((prompt) => prompt.trim())) designer.say('已恢复本地提示词草稿，请重新上传商品图后生成');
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
    if (state.items !== before.items || state.model !== before.model) {
      writeIfRoom(key, JSON.stringify(draftOf(state)));
    }
  });
}
