import { NARROW_SET_RATIOS, setRatiosForModel } from '../../../contracts/ecommerce-set/setModels';
import { BASE_SET_COUNTS } from '../../../contracts/ecommerce-set/setModes';
import {
  productTokens,
  unresolvedReferenceTokens,
  unusedReferenceTokens,
} from '../../../contracts/ecommerce-set/setReferences';
import { isUsableItemPrompt } from '../../../contracts/legacy/ecommerceSetPrompts';
import type { OrderPlan } from '../../tasks/generation-v2/planOrder';
import type { SetDesignerState } from './SetDesignerState';
import { planSet, sameSpecRunning } from './setDraft';
import { SET_NOT_OFFERED_MESSAGE, SET_RUNNING_MESSAGE, STALE_ANALYSIS_HINT } from './setMessages';

export function pageBusy({ pending, redoing, poster, wholeSet, submissionGuard }: SetDesignerState): boolean {
  const isSending = pending ? pending.status === 'submitting' : submissionGuard !== '';
  return isSending || redoing.length > 0 || poster.busy || wholeSet.busy;
}

function formChecks(state: SetDesignerState) {
  const { model, ratio, count, capabilities, references, items } = state;
  const analysisCounts: readonly number[] =
    model === 'image_gpt_2_5'
      ? state.wholeSet.capability.countOptions
      : (capabilities[model]?.counts ?? BASE_SET_COUNTS);
  const analysesFewRatios = model === 'image_nanoBanana2_1' || model === 'image_vessa2_5';
  const indexes = Array.from({ length: count }, (_, place) => place + 1);
  return {
    hasProduct: productTokens(references).length > 0,
    analysisCountOk: analysisCounts.includes(count),
    ratioOk: setRatiosForModel(model, capabilities).includes(ratio),
    analysisRatioOk: !analysesFewRatios || NARROW_SET_RATIOS.includes(ratio),
    resolutionOk: model !== 'image_gpt' || state.resolution === '1K',
    allUploaded: references.every(({ asset_id }) => asset_id),
    /** These are joined as the screen lists them; empty when there are none. */
    missingPrompts: indexes
      .filter((index) => !isUsableItemPrompt(items.find((item) => item.index === index)?.prompt ?? ''))
      .join('、'),
    unresolvedTokens: unresolvedReferenceTokens(state).join('、'),
    unusedTokens: items.some(({ prompt }) => prompt.trim()) ? unusedReferenceTokens(state).join('、') : '',
  };
}

/** Something that keeps the set from being generated. */
export interface SetObstacle {
  /** Said when the request is refused. */
  refusal: string;
  /** Said at a press, with what to do about it. */
  warning?: string;
  /** Said in the per-image editor, which lacks the field. */
  editorWarning?: string;
  /** The `data-field` to fill in. */
  field?: string;
  /** The form can't mend it, so the button is disabled. */
  mustWait?: true;
}

function ratioObstacles(state: SetDesignerState): (SetObstacle | false)[] {
  const { model, ratio, resolution, capabilities, poster } = state;
  const allowed = setRatiosForModel(model, capabilities);
  if (!allowed.includes(ratio))
    return [
      {
        refusal: SET_NOT_OFFERED_MESSAGE,
        warning: `当前模型不支持 ${ratio}，请重新选择图片比例。`,
        editorWarning: `当前模型不支持 ${ratio}，请返回商品套图调整。`,
      },
    ];
  const tier = poster.capability.resolutionOptions.find(({ value }) => value === resolution);
  const isV2 = model === 'image_gpt_2_5' && poster.capability.available;
  const same = (refusal: string): SetObstacle => ({ refusal, warning: refusal });
  return [
    isV2 && tier?.disabled === true && same(tier.disabledReason),
    isV2 && !tier?.aspectRatioSizes[ratio] && same('当前套图档位不支持所选图片比例，请调整后重试'),
  ];
}

const busyObstacle = (state: SetDesignerState): SetObstacle[] =>
  pageBusy(state) ? [{ refusal: '任务提交中', mustWait: true }] : [];

/** The most important first. */
function findObstacles(
  state: SetDesignerState,
  checks: ReturnType<typeof formChecks>,
  { isUnderWay, note }: OrderPlan,
) {
  const underWay = isUnderWay ? note || SET_RUNNING_MESSAGE : '';
  const { references, model, poster, isUploading, count } = state;
  const { missingPrompts, unresolvedTokens } = checks;
  const isNotUploaded = isUploading || !checks.allUploaded;
  const noProduct =
    references.length > 0
      ? '尚未指定商品图，请在左侧将对应图片设为商品图后继续。'
      : '请先上传至少 1 张商品图。';
  const found: (SetObstacle | false)[] = [
    (underWay !== '' || sameSpecRunning(state, 'generation')) && {
      refusal: underWay || SET_RUNNING_MESSAGE,
      mustWait: true,
    },
    !checks.hasProduct && {
      refusal: '请至少上传 1 张商品图后再生成套图',
      warning: noProduct,
      editorWarning: '请返回商品套图，先上传并指定至少一张商品图。',
      field: 'product',
    },
    ...ratioObstacles(state),
    state.isStale && {
      refusal: STALE_ANALYSIS_HINT,
      editorWarning: `请返回商品套图。${STALE_ANALYSIS_HINT}`,
    },
    missingPrompts !== '' && {
      refusal: `请填写全部 ${count} 张图片的提示词后再生成`,
      warning: `第 ${missingPrompts} 张提示词未填写或无效；填写完整后可直接生成，无需重新分析。`,
      field: `prompt${missingPrompts.split('、')[0]}`,
    },
    isNotUploaded && {
      refusal: '参考图片尚未上传完成，请稍后再生成',
      warning: checks.allUploaded ? undefined : '素材缺少有效上传凭证，请重新上传后生成。',
      ...(isUploading && { mustWait: true }),
    },
    unresolvedTokens !== '' && {
      refusal: '提示词引用了未上传的图片，请先上传对应素材或删除该引用',
      warning: `提示词中有未上传的图片引用（${unresolvedTokens}），请上传对应图片或删除引用。`,
    },
    !checks.resolutionOk && {
      refusal: 'Vessa3.0套图目前只支持标准尺寸，请选择 1K 后再生成',
      warning: 'Vessa3.0套图目前只支持标准尺寸；如需 2K 或 4K，请选择Vessa2.0。',
      editorWarning: '当前模型不支持所选分辨率，请返回商品套图调整。',
    },
    model === 'image_gpt_2_5' &&
      !poster.capability.available && {
        refusal: poster.capability.message,
        mustWait: true,
      },
    ...busyObstacle(state),
  ];
  return found.filter((obstacle) => obstacle !== false);
}

function computeStatus(state: SetDesignerState) {
  const checks = formChecks(state);
  const plan = state.pressed ?? planSet(state);
  const ofForm = findObstacles(state, checks, plan);
  // What a restart has left unsent needs no form.
  const obstacles = plan.left.length > 0 ? busyObstacle(state) : ofForm;
  const isBusy = pageBusy(state);
  const status = {
    ...checks,
    isBusy,
    isUnderWay: plan.isUnderWay,
    canContinueSet: plan.isContinued,
    /** Which images the press leaves out, or pays for again. */
    orderNote: state.pressed ? '' : plan.note,
    canAnalyse:
      checks.hasProduct &&
      checks.ratioOk &&
      checks.analysisCountOk &&
      checks.analysisRatioOk &&
      !state.isUploading &&
      !isBusy &&
      !sameSpecRunning(state, 'analysis'),
    canGenerate: obstacles.length === 0,
    /** How many images the press pays for. */
    askedCount: plan.asked.length,
    /** Their keys. */
    asked: plan.asked.join(),
  };
  return { status, obstacles, ofForm, left: plan.left, pictures: plan.pictures };
}

const cache = new WeakMap<SetDesignerState, ReturnType<typeof computeStatus>>();

function cached(state: SetDesignerState): ReturnType<typeof computeStatus> {
  const computed = cache.get(state) ?? computeStatus(state);
  cache.set(state, computed);
  return computed;
}

/** What the form allows and what it lacks. Every value is primitive, so a shallow comparison detects a change. */
export const setFormStatus = (state: SetDesignerState) => cached(state).status;

/** What keeps the set from being generated, the most important first. */
export const setObstacles = (state: SetDesignerState): readonly SetObstacle[] => cached(state).obstacles;

/** The same for one image, which needs no prompt but its own. */
export function imageObstacle(state: SetDesignerState, index: number): SetObstacle | undefined {
  const { status, ofForm } = cached(state);
  const isUnwritten = status.missingPrompts.split('、').includes(String(index));
  return ofForm.find(({ field }) => isUnwritten || !field?.startsWith('prompt'));
}

/** Whether the image that a row describes exists, as when an edit was undone. */
export const isRowMade = (state: SetDesignerState, index: number): boolean =>
  cached(state).pictures[index - 1]?.repeating === 'made';

/** The same list each time, so that it doesn't count as a change. */
const NOTHING: OrderPlan['left'] = [];

/** What a restart has left unsent: without a photo in the form, the press sends only this. */
export const leftRequests = (state: SetDesignerState): OrderPlan['left'] => {
  const { left } = cached(state);
  return left.length > 0 ? left : NOTHING;
};
