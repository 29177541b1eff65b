import type { SetDesignerState } from '../state/SetDesignerState';
import { setFormStatus, setObstacles } from '../state/setFormStatus';

const shown = (lines: (string | false)[]): string[] => lines.filter((line): line is string => Boolean(line));

/** What keeps the set from being generated, under the generate button. */
export function generationWarnings(state: SetDesignerState): string[] {
  const { isBusy, analysisRatioOk } = setFormStatus(state);
  return shown([
    ...(isBusy ? [] : setObstacles(state).map(({ warning }) => warning ?? false)),
    !analysisRatioOk && '当前比例暂不支持自动分析；仍可填写每张提示词直接生成。',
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
