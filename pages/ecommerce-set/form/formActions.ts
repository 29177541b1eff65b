import { type SetModel, setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import type { SetMode } from '../../../contracts/ecommerce-set/setModes';
import { noMessage } from '../../ui/Tone';
import { designerStatusTone } from '../state/designerPhase';
import { withModeAndCount } from '../state/modePlans';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { differsFromAnalysis } from '../state/setDraft';
import { pageBusy } from '../state/setFormStatus';
import { STALE_ANALYSIS_MESSAGE } from '../state/setMessages';

/** Applies a change of the references or the notes, which an analysis in use may no longer match. */
export function changeAnalysed(designer: SetDesigner, changes: Partial<SetDesignerState>): void {
  const { state } = designer;
  const next = { ...state, ...changes };
  const isStale = state.analysisId !== '' && differsFromAnalysis(next, next.analysedFor);
  designer.edit({ ...changes, isStale });
  if (isStale === state.isStale) return;
  // It may say that the same prompts have just arrived.
  if (isStale) designer.set({ analysisNotice: noMessage });
  const phase = isStale ? 'idle' : 'analysis_success';
  const isWorking = designerStatusTone(state.phase) === 'working';
  designer.say(isStale ? STALE_ANALYSIS_MESSAGE : '分析结果可继续使用', isWorking ? state.phase : phase);
}

export function changeSetMode(designer: SetDesigner, mode: SetMode): void {
  const { state } = designer;
  if (pageBusy(state) || mode === state.mode) return;
  designer.edit(withModeAndCount(state, mode, state.count));
  designer.say('已更新套图类型，可逐张手动填写提示词或重新分析商品图');
}

export function changeSetCount(designer: SetDesigner, count: number): void {
  const { state } = designer;
  designer.edit(withModeAndCount(state, state.mode, count));
  designer.say(`已准备 ${count} 个提示词输入框，可逐张填写后直接生图`);
}

function resolutionAfter({ model: previous, resolution }: SetDesignerState, model: SetModel): string {
  const startsAt1K = (name: SetModel) => name === 'image_gpt' || name === 'image_gpt_2_5';
  if (startsAt1K(model)) return '1K';
  return model === 'image_vessa2_5' && startsAt1K(previous) ? '2K' : resolution;
}

const NOT_SUPPORTED = '当前模型不支持 ';
const ratioChangedText = (old: string, ratio: string): string =>
  `${NOT_SUPPORTED}${old}，已切换为 ${ratio}；请确认画面比例。`;

export function changeSetModel(designer: SetDesigner, model: SetModel): void {
  const { state } = designer;
  designer.edit({ model, resolution: resolutionAfter(state, model) });
  // It speaks of the model before.
  if (state.statusLine.startsWith(NOT_SUPPORTED)) designer.say('');
  const isNarrow = model === 'image_gpt_2_5' || model === 'image_vessa2_5';
  if (!isNarrow || setRatiosForModel(model, state.capabilities).includes(state.ratio)) return;
  designer.edit({ ratio: '1:1' });
  designer.say(ratioChangedText(state.ratio, '1:1'));
}

export function editSetItem(designer: SetDesigner, index: number, prompt: string): void {
  const { items } = designer.state;
  designer.edit({ items: items.map((item) => (item.index === index ? { ...item, prompt } : item)) });
}

export function switchToManualPrompts(designer: SetDesigner): void {
  designer.edit({ analysisId: '', isStale: false });
  designer.say('已切换为手动提示词，当前逐图内容可继续编辑');
}

/** Leaves a ratio that the service no longer offers for the model, unless an analysis is in use or under way. */
export function applyRatioFallback(designer: SetDesigner): void {
  const { capabilities, model, ratio: old, analysisId, pending } = designer.state;
  const offered = capabilities[model]?.ratios ?? [];
  const ratio = offered.includes('3:4') ? '3:4' : offered[0];
  if (!ratio || offered.includes(old) || analysisId || pending) return;
  designer.set({ ratio, statusLine: ratioChangedText(old, ratio) });
}
