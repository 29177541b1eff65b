import { setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import { submissionItems } from '../../../contracts/ecommerce-set/setReferences';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import type { EcommerceSetItem } from '../../../contracts/legacy/ecommerceSetEntries';
import { noMessage } from '../../ui/Tone';
import { STALE_ANALYSIS_MESSAGE } from '../form/formActions';
import {
  guardOlderSetRequests,
  SET_NOT_OFFERED_MESSAGE,
  SET_RUNNING_MESSAGE,
} from '../requests/guardOlderSetRequests';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { setFormStatus } from '../state/setFormStatus';
import { runLegacySetGeneration } from './runLegacySetGeneration';
import { startSetV2Generation } from './startSetV2Generation';

/** The first thing that is wrong with the form; empty when nothing is. */
function formRefusal(designer: SetDesigner): string {
  const { state } = designer;
  const status = setFormStatus(state);
  if (status.isDraftSent) return SET_RUNNING_MESSAGE;
  if (!designer.isSignedIn) return '请先登录Orvanta';
  if (!status.hasProduct) return '请至少上传 1 张商品图后再生成套图';
  if (!status.ratioOk) return SET_NOT_OFFERED_MESSAGE;
  if (state.isStale) return STALE_ANALYSIS_MESSAGE;
  if (status.missingPrompts) return `请填写全部 ${state.count} 张图片的提示词后再生成`;
  if (state.isUploading || !status.allUploaded) return '参考图片尚未上传完成，请稍后再生成';
  if (status.unresolvedTokens) return '提示词引用了未上传的图片，请先上传对应素材或删除该引用';
  if (!status.resolutionOk) return 'Vessa3.0套图目前只支持标准尺寸，请选择 1K 后再生成';
  return state.poster.busy ? '任务提交中' : '';
}

function ratioRefusal(state: SetDesignerState, items: readonly EcommerceSetItem[]): string {
  const allowed = setRatiosForModel(state.model, state.capabilities);
  if (items.some(({ ratio }) => !allowed.includes(ratio))) {
    return '分析结果包含当前模型不支持的逐图比例，请重新分析或更换模型';
  }
  if (state.model !== 'image_gpt_2_5') return '';
  const tier = state.poster.capability.resolutionOptions.find(({ value }) => value === state.resolution);
  if (tier?.disabled) return tier.disabledReason;
  return items.every(({ ratio }) => tier?.aspectRatioSizes[ratio])
    ? ''
    : '当前套图档位不支持逐图比例，请重新确认方案';
}

/** Turns the plan into one paid request per image. Reports only through the status line and the records. */
export async function generateSet(designer: SetDesigner): Promise<void> {
  const items = submissionItems(designer.state);
  // The guard comes last: it parks a running analysis, whose result is then lost.
  const refusal =
    formRefusal(designer) ||
    ratioRefusal(designer.state, items) ||
    guardOlderSetRequests(designer, 'generation');
  if (refusal) return designer.say(refusal);
  designer.set({ quoteFailure: noMessage });
  const generate = designer.state.model === 'image_gpt_2_5' ? startSetV2Generation : runLegacySetGeneration;
  await generate(designer, items).catch((error) => designer.say(failureMessage(error), 'generation_failed'));
}
