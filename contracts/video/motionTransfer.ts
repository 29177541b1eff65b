/*
 * Finds the motion transfer entry among loosely typed capabilities, compares it with the terms
 * this client is built for and turns it into a strict record. `mergeMotionTransferOptions` first
 * puts the options reply into the list; `motionTransferCapability` then reads the entry through
 * the schema readers and reduces their results to one verdict on the contract.
 * `motionTransferObstacles` turns that verdict and the entry's status into reasons, of which the
 * first is shown. A parameter that can't be read fails the contract as a whole.
 */
import { withoutFields } from '../legacy/withoutFields';
import { exactPointsProduct } from '../values/points';
import { asPlainObject, record } from '../values/records';
import { MODEL_ID_FIELDS, PRICE_FIELDS, STATUS_FIELDS, valuesOf } from './capabilityFields';
import {
  firstStated,
  MAX_MOTION_REFERENCE_IMAGES,
  type NumericRange,
  readChoice,
  readMaxReferenceImages,
  readRange,
  requiresStrictStartTimes,
} from './motionTransferSchema';
import { capabilityPointsPerSecond, isCapabilityAvailable, type VideoCapability } from './videoCapabilities';

/** The preferred id first. */
const MOTION_TRANSFER_MODEL_IDS = [
  'video_runninghub_motion_transfer',
  'video_motion_copy_2',
  'motion_copy_2',
  'action_copy_2',
  'video_motion_transfer',
  'motion_transfer',
  'action_transfer',
];

const PREFIX = '/client/generation/video-runninghub-motion';
/**
 * Asked for in the options path and demanded again of the reply, so a change here moves both sides
 * together.
 */
const MOTION_TRANSFER_CONTRACT_VERSION = 'motion_transfer_v9';
export const MOTION_TRANSFER_OPTIONS_PATH = `${PREFIX}/options?contract=${MOTION_TRANSFER_CONTRACT_VERSION}`;
export const MOTION_TRANSFER_SUBMIT_PATH = `${PREFIX}/submit`;
/**
 * `{task_id}` is literal text. The capability must state this very string, placeholder included,
 * so the id may be filled in only on a copy made for a request.
 */
export const MOTION_TRANSFER_QUERY_PATH_TEMPLATE = `${PREFIX}/tasks/{task_id}`;

/**
 * A name added here becomes a condition of the contract, because each of these numbers must have a
 * readable range.
 */
export const MOTION_NUMBERS = ['frame_rate', 'jitter_strength', 'pose_strength'] as const;
export type MotionNumber = (typeof MOTION_NUMBERS)[number];

export interface MotionTransferCapability {
  model: string;
  selectable: boolean;
  disabledReason: string | null;
  /**
   * Doesn't depend on `enabled` or the status: a capability that is switched off can still have a
   * valid contract. `selectable` needs both.
   */
  contractValid: boolean;
  /** Each list is complete or empty. */
  options: { resolutions: string[]; qualityModes: string[] };
  defaults: { resolution: string | null; quality_mode: string | null } & Record<MotionNumber, number | null>;
  /**
   * Null for a number whose range can't be read, in which case `contractValid` is false.
   */
  numeric: Record<MotionNumber, NumericRange | null>;
  strictStartTimesIncreasing: boolean;
  /**
   * From 1 to 7. An unreadable count gives 7 here, but then `contractValid` is false.
   */
  maxReferenceImages: number;
}

export const isMotionTransferModelId = (value: unknown): value is string =>
  MOTION_TRANSFER_MODEL_IDS.some((id) => id === value);

/**
 * The first id field that isn't empty decides alone. If it holds a foreign id, a known id in a
 * later field doesn't count.
 */
function motionTransferModelIdOf(capability: unknown): string | null {
  const id = valuesOf(capability, MODEL_ID_FIELDS).find((value) => (value ?? '') !== '');
  return isMotionTransferModelId(id) ? id : null;
}

/** Takes a list of capabilities, or a reply that holds one. */
export function findMotionTransferCapability(source: unknown): VideoCapability | null {
  const list = Array.isArray(source) ? source : asPlainObject(source).capabilities;
  if (!Array.isArray(list)) return null;
  // Searches the list once per known id, so the preferred id wins wherever it stands. Among
  // entries with the same id the first is taken.
  const matches = MOTION_TRANSFER_MODEL_IDS.map((id) =>
    list.find((entry) => motionTransferModelIdOf(entry) === id),
  );
  return matches.find(Boolean) ?? null;
}

const CONTRACT_FIELDS = ['contract_version', 'submit_endpoint', 'query_endpoint'];

/** Only the options reply may state these, so that an outdated list entry can't fill its gaps. */
const OPTIONS_ONLY_FIELDS = [
  ...MODEL_ID_FIELDS,
  ...STATUS_FIELDS,
  ...CONTRACT_FIELDS,
  ...PRICE_FIELDS,
  'enabled',
  'available',
  'field_schema',
  'fieldSchema',
  'enum_options',
  'enumOptions',
  'limits',
];

/** Puts the reply of `fetchMotionTransferOptions` into the list. Without one, the contract can't hold. */
export function mergeMotionTransferOptions(
  capabilities: readonly VideoCapability[],
  reply: unknown,
): VideoCapability[] {
  const data = record(asPlainObject(reply).data);
  const isMotion = (entry: VideoCapability) => motionTransferModelIdOf(entry) !== null;
  // The entries stay in the list but lose their version and endpoints. `hasAgreedTerms` then fails
  // for them, so an entry that was valid before the failed reply can't be selected.
  if (!data)
    return capabilities.map((entry) => (isMotion(entry) ? withoutFields(entry, CONTRACT_FIELDS) : entry));
  const place = capabilities.findIndex(isMotion);
  // The spread overwrites just the fields that the reply states, so the old values have to go
  // first. If the reply leaves out `enabled`, the merged entry has none either and counts as
  // disabled. With no entry to replace, `place` is -1 and the base is empty.
  const merged = { ...withoutFields(capabilities[place] ?? {}, OPTIONS_ONLY_FIELDS), ...data };
  const result = capabilities.filter((entry) => !isMotion(entry));
  // `place` was found in the unfiltered list but still fits: it is the first motion entry, so the
  // filter removed nothing before it. For [other, motion, motion] it is 1, and the merged entry
  // goes after the one that is left.
  result.splice(place === -1 ? result.length : place, 0, merged);
  return result;
}

function hasAgreedTerms(capability: VideoCapability): boolean {
  const sources = [capability, capability.limits];
  const price = firstStated(sources, PRICE_FIELDS);
  // The price must be exactly 1, as a number or as text: '1', '01.00' and '+1.' pass, while '1.5',
  // 2 and a missing price fail. A value on the capability itself takes precedence over one in its
  // limits.
  return (
    capability.contract_version === MOTION_TRANSFER_CONTRACT_VERSION &&
    capability.submit_endpoint === MOTION_TRANSFER_SUBMIT_PATH &&
    capability.query_endpoint === MOTION_TRANSFER_QUERY_PATH_TEMPLATE &&
    (price === 1 || (typeof price === 'string' && /^\+?0*1(?:\.0*)?$/.test(price.trim()))) &&
    firstStated(sources, ['reference_images_free', 'referenceImagesFree']) === true
  );
}

/** Every reason why a capability can't be used, as code and message, the weightiest first. */
export function motionTransferObstacles(
  capability: VideoCapability,
  contractValid: boolean,
): [string, string][] {
  const obstacles: [string, string][] = [];
  // A missing `enabled` counts as disabled. The first two obstacles exclude each other, but a
  // broken contract is added to either, so callers may get two entries.
  if (capability.enabled !== true) obstacles.push(['capability_disabled', '动作迁移能力暂未启用']);
  else if (!isCapabilityAvailable(capability))
    obstacles.push(['capability_unavailable', '动作迁移能力暂不可用']);
  if (!contractValid) obstacles.push(['capability_contract_invalid', '动作迁移参数配置不可用']);
  return obstacles;
}

const forEachNumber = <Value>(read: (name: MotionNumber) => Value) =>
  Object.fromEntries(MOTION_NUMBERS.map((name) => [name, read(name)])) as Record<MotionNumber, Value>;

/** Null for the capability of any other model. */
export function motionTransferCapability(value: unknown): MotionTransferCapability | null {
  const model = motionTransferModelIdOf(value);
  if (!model) return null;
  const capability = asPlainObject(value);
  const resolution = readChoice(capability, ['resolution', 'output_resolution'], ['480P', '720P']);
  const quality = readChoice(capability, ['quality_mode'], ['fast', 'quality']);
  const numeric = forEachNumber((name) => readRange(capability, name));
  const maxImages = readMaxReferenceImages(capability);
  const isStrict = requiresStrictStartTimes(capability);
  // A range is an object and therefore truthy, so `every(Boolean)` fails exactly when one of the
  // numbers read as null.
  const contractValid =
    resolution.isValid &&
    quality.isValid &&
    Object.values(numeric).every(Boolean) &&
    maxImages !== null &&
    isStrict &&
    hasAgreedTerms(capability);
  const disabledReason = motionTransferObstacles(capability, contractValid)[0]?.[1] ?? null;
  return {
    model,
    selectable: disabledReason === null,
    disabledReason,
    contractValid,
    options: { resolutions: resolution.options, qualityModes: quality.options },
    defaults: {
      resolution: resolution.preset,
      quality_mode: quality.preset,
      ...forEachNumber((name) => numeric[name]?.default ?? null),
    },
    numeric,
    strictStartTimesIncreasing: isStrict,
    maxReferenceImages: maxImages ?? MAX_MOTION_REFERENCE_IMAGES,
  };
}

/**
 * Without a known price the line refers to the server's confirmation and names no number.
 */
export function motionTransferPointsLabel(capability: VideoCapability | null, seconds = 0): string {
  const note = '参考图不额外扣点（图片免费）';
  const price = capabilityPointsPerSecond(capability);
  if (price === null) return `扣点以服务端确认为准 · ${note}`;
  // Zero, negative and NaN seconds fail this comparison and lead to the price per second, as does
  // a product that comes back as null.
  const total = seconds > 0 ? exactPointsProduct(price, seconds) : null;
  return total === null
    ? `${exactPointsProduct(price, 1)} 点/秒 · ${note}`
    : `预计消耗 ${total} 点 · ${note}`;
}
