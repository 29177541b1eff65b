import { UserRefusal } from '../errors/customerMessage';
import { hasBlankOrBackslash, hasLogin, parseWebAddress } from '../values/addresses';
import { record } from '../values/records';

export const POSE_REFERENCE_ROLE_LABELS = {
  model: '模特',
  garment: '商品',
  pose: '姿势库',
  background: '背景',
} as const;

export type PoseReferenceRole = keyof typeof POSE_REFERENCE_ROLE_LABELS;

export const POSE_REFERENCE_DEFAULT_USAGES: Readonly<Record<PoseReferenceRole, string>> = {
  model: '保留模特的脸、发型、体型和肤色',
  garment: '还原商品的款式、颜色、印花和面料细节',
  pose: '参考四肢动作、身体朝向和重心',
  background: '参考拍摄场景、空间透视和光线，忽略图中的人物和服装',
};

/** One reference picture of a request. Its position in the layout is its number in the prompt. */
export interface PoseReferenceSlot {
  /** A fixed role, or `extra:<name>`. */
  key: string;
  /** Tells the service what to take from this picture. */
  usage: string;
  /** The user's title of an extra picture. */
  name?: string;
}

const REQUIRED_ROLES: readonly PoseReferenceRole[] = ['model', 'garment', 'pose'];

export const isExtraReferenceKey = (key: string): boolean => /^extra:\s*\S/.test(key);

const isReferenceKey = (key: unknown): boolean =>
  typeof key === 'string' && (Object.hasOwn(POSE_REFERENCE_ROLE_LABELS, key) || isExtraReferenceKey(key));

export function assertPoseReferenceOrder(keys: unknown): asserts keys is string[] {
  const isComplete =
    Array.isArray(keys) &&
    keys.every(isReferenceKey) &&
    new Set(keys).size === keys.length &&
    REQUIRED_ROLES.every((role) => keys.includes(role));
  if (!isComplete) throw new UserRefusal('参考图配置不完整，请检查素材顺序');
}

const defaultSlot = (key: PoseReferenceRole): PoseReferenceSlot => ({
  key,
  usage: POSE_REFERENCE_DEFAULT_USAGES[key],
});

function isSlot(value: unknown): value is PoseReferenceSlot {
  const { usage, name } = record(value) ?? {};
  return typeof usage === 'string' && (name === undefined || typeof name === 'string');
}

/** The slots of a request: the given layout or the default one, with a background only when there is one. */
export function poseReferenceUsages(layout: unknown, hasBackground: boolean): PoseReferenceSlot[] {
  const slots = layout ?? REQUIRED_ROLES.map(defaultSlot);
  if (!Array.isArray(slots) || !slots.every(isSlot)) throw new UserRefusal('参考图用法无法读取');
  assertPoseReferenceOrder(slots.map(({ key }) => key));
  if (!hasBackground) return slots.filter(({ key }) => key !== 'background');
  return slots.some(({ key }) => key === 'background') ? [...slots] : [...slots, defaultSlot('background')];
}

/** The order of the references in a stored request. */
export function poseReferenceOrderForVersion(
  version: string | undefined,
  storedOrderJson?: string,
): string[] {
  if (version === undefined) return ['model', 'pose'];
  if (version === '3' || version === '3.5') return [...REQUIRED_ROLES];
  if (version === '4') return ['model', 'pose', 'garment', 'background'];
  if (version !== '5') throw new UserRefusal('姿势参考请求版本无法识别，请保留原记录');
  let order: unknown = null;
  try {
    order = JSON.parse(storedOrderJson ?? 'null');
  } catch {
    // Damaged text fails the order check below.
  }
  assertPoseReferenceOrder(order);
  return order;
}

export class PoseGenerationImageExpiredError extends UserRefusal {
  constructor() {
    super('图片已过期，请重新准备后生成');
  }
}

/** Private pose pictures lie in this storage folder and must never be sent as references. */
const PRIVATE_POSE_FOLDER = /(?:^|\/)kivo\/pose(?:\/|$)/i;

export function isUsableReferenceUrl(address: unknown): address is string {
  if (typeof address !== 'string' || hasBlankOrBackslash(address)) return false;
  const url = parseWebAddress(address);
  if (url?.protocol !== 'https:' || hasLogin(url) || [...address].some((letter) => letter < ' '))
    return false;
  try {
    let path = url.pathname;
    for (let pass = 0; pass < 3; pass += 1) path = decodeURIComponent(path);
    return !PRIVATE_POSE_FOLDER.test(path);
  } catch {
    return false;
  }
}

export function assertUsableReferenceUrl(address: unknown): asserts address is string {
  if (!isUsableReferenceUrl(address)) throw new UserRefusal('参考图片无法使用，请重新准备后生成');
}

/** When a signed storage address expires, in milliseconds since 1970; null when it doesn't say. */
export function signedUrlExpiry(address: string): number | null {
  const entries = [...(parseWebAddress(address)?.searchParams.entries() ?? [])];
  const query = new Map(entries.map(([name, value]) => [name.toLowerCase(), value]));
  const expires = query.get('expires') ?? '';
  if (query.has('signature') && /^\d{1,13}$/.test(expires)) return Number(expires) * 1000;
  for (const prefix of ['x-oss', 'x-amz']) {
    const stamp = /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/.exec(query.get(`${prefix}-date`) ?? '');
    const seconds = query.get(`${prefix}-expires`) ?? '';
    if (!stamp || !query.has(`${prefix}-signature`) || !/^\d{1,8}$/.test(seconds)) continue;
    const signedAt = Date.parse(`${stamp.slice(1, 4).join('-')}T${stamp.slice(4).join(':')}Z`);
    if (Number.isFinite(signedAt)) return signedAt + Number(seconds) * 1000;
  }
  return null;
}

/** Callers that reuse an upload pass a `now` five minutes ahead, so that the address outlives the request. */
export function assertReferenceUrlsFresh(addresses: readonly unknown[], now = Date.now()): void {
  for (const address of addresses) {
    assertUsableReferenceUrl(address);
    const expiry = signedUrlExpiry(address);
    if (expiry !== null && expiry <= now) throw new PoseGenerationImageExpiredError();
  }
}
