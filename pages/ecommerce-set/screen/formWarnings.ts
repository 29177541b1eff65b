import type { SetDesignerState } from '../state/SetDesignerState';
import { setFormStatus } from '../state/setFormStatus';

const shown = (lines: (string | false)[]): string[] => lines.filter((line): line is string => Boolean(line));

/** What keeps the set from being generated, under the generate button. */
export function generationWarnings(state: SetDesignerState): string[] {
  const status = setFormStatus(state);
  const { hasProduct, missingPrompts, unresolvedTokens } = status;
  const { capability } = state.poster;
  const noProduct =
    state.references.length > 0
      ? '尚未指定商品图，请在左侧将对应图片设为商品图后继续。'
      : '请先上传至少 1 张商品图。';
  const inputs = [
    !hasProduct && noProduct,
    hasProduct &&
      missingPrompts &&
      `第 ${missingPrompts} 张提示词未填写或无效；填写完整后可直接生成，无需重新分析。`,
    unresolvedTokens && `提示词中有未上传的图片引用（${unresolvedTokens}），请上传对应图片或删除引用。`,
    !status.allUploaded && '素材缺少有效上传凭证，请重新上传后生成。',
  ];
  return shown([
    ...(status.isBusy || status.canContinueSet ? [] : inputs),
    !status.ratioOk && `当前模型不支持 ${state.ratio}，请重新选择图片比例。`,
    !status.analysisRatioOk && '当前比例暂不支持自动分析；仍可填写每张提示词直接生成。',
    !status.resolutionOk && 'Vessa3.0套图目前只支持标准尺寸；如需 2K 或 4K，请选择Vessa2.0。',
    state.model === 'image_gpt_2_5' && !capability.available && capability.message,
  ]);
}

/** The same in the per-image editor, from which the controls can't be seen. */
export function editorWarnings(state: SetDesignerState): string[] {
  const { hasProduct, missingPrompts, unresolvedTokens, ratioOk, resolutionOk } = setFormStatus(state);
  return shown([
    !hasProduct && '请返回商品套图，先上传并指定至少一张商品图。',
    missingPrompts && `第 ${missingPrompts} 张提示词未填写或无效。`,
    unresolvedTokens && `提示词中有未上传的图片引用（${unresolvedTokens}）。`,
    !ratioOk && `当前模型不支持 ${state.ratio}，请返回商品套图调整。`,
    !resolutionOk && '当前模型不支持所选分辨率，请返回商品套图调整。',
  ]);
}
