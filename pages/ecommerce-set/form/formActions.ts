import { type SetModel, setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import { defaultSetItems, defaultSetRatio, type SetMode } from '../../../contracts/ecommerce-set/setModes';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { differsFromAnalysis } from '../state/setDraft';
import { pageBusy } from '../state/setFormStatus';
import { STALE_ANALYSIS_MESSAGE } from '../state/setMessages';

const withoutAnalysis = { analysisId: '', isStale: false };

const withRatio = (items: readonly EcommerceSetItem[], ratio: string) =>
  items.map((item) => ({ ...item, ratio }));

const remember = ({ rememberedPrompts }: SetDesignerState, typed: SetDesignerState['rememberedPrompts']) => [
  ...rememberedPrompts.filter(({ index }) => !typed.some((entry) => entry.index === index)),
  ...typed.map(({ index, prompt }) => ({ index, prompt })),
];

/** Applies a change of the references or the notes, which an analysis in use may no longer match. */
export function changeAnalysed(
  designer: SetDesigner,
  changes: Partial<Pick<SetDesignerState, 'references' | 'notes'>>,
): void {
  const { state } = designer;
  const isStale = state.analysisId !== '' && differsFromAnalysis({ ...state, ...changes }, state.analysedFor);
  const line = isStale ? STALE_ANALYSIS_MESSAGE : '分析结果可继续使用';
  designer.edit({ ...changes, isStale, ...(isStale !== state.isStale && { statusLine: line }) });
}

export function changeSetMode(designer: SetDesigner, mode: SetMode): void {
  const { state } = designer;
  if (pageBusy(state) || mode === state.mode) return;
  const ratio = defaultSetRatio(mode);
  designer.edit({
    mode,
    ratio,
    items: defaultSetItems(mode, state.count, ratio),
    rememberedPrompts: [],
    ...withoutAnalysis,
    statusLine: '已更新套图类型，可逐张手动填写提示词或重新分析商品图',
  });
}

export function changeSetCount(designer: SetDesigner, count: number): void {
  const { state } = designer;
  const rememberedPrompts = state.analysisId ? state.rememberedPrompts : remember(state, state.items);
  designer.edit({
    count,
    rememberedPrompts,
    items: defaultSetItems(state.mode, count, state.ratio, rememberedPrompts),
    ...withoutAnalysis,
    statusLine: `已准备 ${count} 个提示词输入框，可逐张填写后直接生图`,
  });
}

function resolutionAfter({ model: previous, resolution }: SetDesignerState, model: SetModel): string {
  const startsAt1K = (name: SetModel) => name === 'image_gpt' || name === 'image_gpt_2_5';
  if (startsAt1K(model)) return '1K';
  return model === 'image_vessa2_5' && startsAt1K(previous) ? '2K' : resolution;
}

export function changeSetModel(designer: SetDesigner, model: SetModel): void {
  const { state } = designer;
  const changes = { model, resolution: resolutionAfter(state, model) };
  if (model !== 'image_gpt_2_5' && model !== 'image_vessa2_5') {
    designer.edit(changes);
    return;
  }
  const ratio = setRatiosForModel(model, state.capabilities).includes(state.ratio) ? state.ratio : '1:1';
  designer.edit({ ...changes, ratio, items: state.analysisId ? state.items : withRatio(state.items, ratio) });
}

export function changeSetRatio(designer: SetDesigner, ratio: string): void {
  const { model, analysisId, items } = designer.state;
  designer.edit({ ratio, items: model === 'image_gpt_2_5' || !analysisId ? withRatio(items, ratio) : items });
}

export function editSetItem(designer: SetDesigner, index: number, prompt: string): void {
  const { state } = designer;
  designer.edit({
    items: state.items.map((item) => (item.index === index ? { ...item, prompt } : item)),
    rememberedPrompts: remember(state, [{ index, prompt }]),
  });
}

export function switchToManualPrompts(designer: SetDesigner): void {
  const { model, capabilities, ratio, items } = designer.state;
  const offered = setRatiosForModel(model, capabilities);
  designer.edit({
    ...withoutAnalysis,
    // The model may have changed since the analysis.
    items: items.map((item) => (offered.includes(item.ratio) ? item : { ...item, ratio })),
    statusLine: '已切换为手动提示词，当前逐图内容可继续编辑',
  });
}

/** Leaves a ratio that the service no longer offers for the model, unless an analysis depends on it. */
export function applyRatioFallback(designer: SetDesigner): void {
  const { capabilities, model, ratio: old, analysisId, pending, items } = designer.state;
  const offered = capabilities[model]?.ratios ?? [];
  const ratio = offered.includes('3:4') ? '3:4' : offered[0];
  if (!ratio || offered.includes(old) || analysisId || pending) return;
  designer.set({
    ratio,
    items: withRatio(items, ratio),
    statusLine: `当前模型不支持 ${old}，已切换为 ${ratio}；请确认画面比例。`,
  });
}
