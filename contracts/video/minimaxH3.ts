/*
 * Decides whether a MiniMax H3 capability can be offered, and prices a duration with it. The
 * capability reader gathers the schema, the media inputs and the price, then walks an ordered list
 * of requirements and reports the first that fails. Many rules depend on the route, which is read
 * from the capability itself. The cost functions take the price straight from the raw capability,
 * so they can give an estimate even for one that is not selectable.
 */
import { normalizeTaskKey } from '../values/normalizeTaskKey';
import { exactPointsProduct } from '../values/points';
import { asPlainObject, type PlainRecord } from '../values/records';
import { firstDefined, firstNonNull, hasDisabledStatus, positiveNumber } from './capabilityFields';
import { describesMediaInput, H3_DURATIONS, type H3Schema, readH3Schema } from './minimaxH3Schema';

export const MINIMAX_H3_MODEL_ID = 'video_minimax_h3';

export interface MinimaxH3Capability extends Omit<H3Schema, 'isValid'> {
  modelId: typeof MINIMAX_H3_MODEL_ID;
  displayName: string;
  selectable: boolean;
  disabledReason: string | null;
  pointsPerSecond: number | null;
  /** Both are always false on the legacy route. */
  supportsVideoInput: boolean;
  supportsAudioInput: boolean;
}

/**
 * The draft check reuses these texts as messages beside its own codes.
 */
export const H3_REASONS = {
  disabled: 'MiniMax H3 暂未启用',
  unavailable: 'MiniMax H3 暂不可用',
  category: 'MiniMax H3 能力分类配置不可用',
  inputs: 'MiniMax H3 输入能力配置不可用',
  price: 'MiniMax H3 暂无有效单价',
  schema: 'MiniMax H3 参数配置不可用',
};

/**
 * The first name that is defined decides, even when it holds null: `{ model: null, id:
 * 'video_minimax_h3' }` does not match.
 */
export const isMinimaxH3Capability = (capability: unknown): capability is PlainRecord =>
  firstDefined(capability, ['model', 'model_id', 'modelId', 'id']) === MINIMAX_H3_MODEL_ID;

/** Pages mark an entry of the generation-v2 document with `generationRoute`. */
export const isV2Route = (source: unknown): boolean => asPlainObject(source).generationRoute === 'v2';

/** The generation-v2 document has no switch, so there only a stated false counts. */
export const isH3Enabled = (capability: PlainRecord): boolean =>
  isV2Route(capability) ? capability.enabled !== false : capability.enabled === true;

/**
 * On the v2 route a missing or null value at the top falls through to `limits`. The legacy route
 * does not look there.
 */
const routeValue = (capability: PlainRecord, name: string): unknown =>
  firstNonNull(isV2Route(capability) ? [capability, capability.limits] : [capability], [name]);

/**
 * Text such as '0.1' is accepted; zero, negative and unreadable prices become null.
 */
const minimaxH3PointsPerSecond = (capability: PlainRecord): number | null =>
  positiveNumber(routeValue(capability, 'points_per_second'));

function isVideoGenerationCategory(capability: PlainRecord): boolean {
  const category = firstDefined(capability, ['category', 'task_category', 'taskCategory']);
  return typeof category === 'string' && normalizeTaskKey(category) === 'video_generation';
}

/**
 * A flag is sound when it is a plain false, or when it is true on the v2 route and the schema
 * describes the input fully. A missing flag is neither open nor sound, so it disables the model.
 */
function mediaInput(capability: PlainRecord, kind: 'video' | 'audio') {
  const flag = routeValue(capability, `supports_${kind}_input`);
  const isOpen = isV2Route(capability) && flag === true && describesMediaInput(capability, kind);
  return { isOpen, isSound: isOpen || flag === false };
}

/** Null for the capability of any other model. */
export function minimaxH3Capability(capability: unknown): MinimaxH3Capability | null {
  if (!isMinimaxH3Capability(capability)) return null;
  const { isValid, ...schema } = readH3Schema(capability);
  const [video, audio] = [mediaInput(capability, 'video'), mediaInput(capability, 'audio')];
  // On the legacy route a video input can't be open, so its flag must be false, and the audio flag
  // is ignored. The v2 route needs both flags sound and the single image list.
  const hasSoundInputs =
    video.isSound && (!isV2Route(capability) || (audio.isSound && schema.materialContract === 'image_refs'));
  const pointsPerSecond = minimaxH3PointsPerSecond(capability);
  // The order decides which reason is shown: a capability that is both switched off and without a
  // price is reported as switched off.
  const requirements: [boolean, string][] = [
    [isH3Enabled(capability), H3_REASONS.disabled],
    [capability.available === true && !hasDisabledStatus(capability), H3_REASONS.unavailable],
    [isVideoGenerationCategory(capability), H3_REASONS.category],
    [hasSoundInputs, H3_REASONS.inputs],
    [pointsPerSecond !== null, H3_REASONS.price],
    [isValid, H3_REASONS.schema],
  ];
  const disabledReason = requirements.find(([holds]) => !holds)?.[1] ?? null;
  return {
    modelId: MINIMAX_H3_MODEL_ID,
    displayName: 'MiniMax H3',
    selectable: disabledReason === null,
    disabledReason,
    pointsPerSecond,
    supportsVideoInput: video.isOpen,
    supportsAudioInput: audio.isOpen,
    ...schema,
  };
}

/**
 * Compares without conversion, so '5' and 5.5 are both refused.
 */
export const isMinimaxH3Duration = (value: unknown): value is number =>
  H3_DURATIONS.some((known) => known === value);

function priceFor(capability: unknown, duration: unknown): number | null {
  return isMinimaxH3Capability(capability) && isMinimaxH3Duration(duration)
    ? minimaxH3PointsPerSecond(capability)
    : null;
}

/** A floating-point product, not for display: see `minimaxH3CostLabel`. */
export function minimaxH3EstimatedPoints(capability: unknown, duration: number): number | null {
  const price = priceFor(capability, duration);
  return price === null ? null : price * duration;
}

/**
 * Shares its price lookup with the estimate but multiplies through `exactPointsProduct`, because a
 * floating-point product of 0.1 and 6 would show as 0.6000000000000001.
 */
export function minimaxH3CostLabel(capability: unknown, duration: number): string {
  const price = priceFor(capability, duration);
  const estimate = price === null ? '暂不可估算' : `预计消耗 ${exactPointsProduct(price, duration)} 点`;
  return `${estimate}，最终消耗以服务端确认为准`;
}
