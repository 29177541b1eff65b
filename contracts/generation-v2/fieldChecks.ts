import { UserRefusal } from '../errors/customerMessage';
import { hasLogin, parseWebAddress } from '../values/addresses';
import { type PlainRecord, record } from '../values/records';

/**
 * The checks that requests and receipts are built from. Each returns the value in its canonical form or
 * refuses it, so that no local path, inline data, login or unregistered field can reach the service.
 */

/** An uploaded asset, named by its id or by its address. */
type WorkflowAsset = { asset_id: string } | { url: string };

/** An uploaded asset and its part in the request. */
export type GenerationV2Reference = { role: string } & WorkflowAsset;

/** Whether a record was given a field. Null is a value; undefined is not, since it never reaches JSON text. */
export function isGiven(value: PlainRecord, key: string): boolean {
  return Object.hasOwn(value, key) && value[key] !== undefined;
}

/** Refuses a record that holds any other key, whatever its value. */
export function allowedKeys(value: PlainRecord, keys: readonly string[]): void {
  if (!Object.keys(value).every((key) => keys.includes(key))) {
    throw new UserRefusal('图片/视频请求含未登记或服务端保留字段，请重新获取生成参数');
  }
}

export function isIntegerWithin(value: unknown, minimum: number, maximum: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= minimum && (value as number) <= maximum;
}

/** A whole number, given as a number or as digits. */
export function integer(value: unknown, minimum: number, maximum: number, label: string): number {
  const number = typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value;
  if (isIntegerWithin(number, minimum, maximum)) return number;
  throw new UserRefusal(`${label}必须为 ${minimum}–${maximum} 的整数`);
}

/** The fingerprint of a quote. */
export function isQuoteFingerprint(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

/** Whether a text holds a blank or a control character, which an address or an id must not. */
export function hasBlankOrControl(text: string): boolean {
  return /\s/.test(text) || [...text].some((character) => character < ' ' || character === '\x7f');
}

/** The address of an uploaded asset, exactly as given. */
export function assetUrl(value: unknown): string {
  if (typeof value !== 'string' || value === '' || hasBlankOrControl(value)) {
    throw new UserRefusal('素材必须为已上传的有效 HTTP/HTTPS 地址');
  }
  const url = parseWebAddress(value);
  if (!url || hasLogin(url)) throw new UserRefusal('素材必须为已上传的无凭据 HTTP/HTTPS 地址');
  return value;
}

/** Matches paths and addresses, which must not be accepted as ids. */
const NO_ASSET_ID = /^(?:file:|data:|https?:|[a-z]:[\\/]|[\\/])/i;

/** The id or the address of a record that holds exactly one of them. */
export function assetSource(value: PlainRecord): WorkflowAsset {
  if (isGiven(value, 'asset_id') === isGiven(value, 'url')) {
    throw new UserRefusal('每个素材必须且只能提供一个 asset_id 或 url');
  }
  if (isGiven(value, 'url')) return { url: assetUrl(value.url) };
  const id = typeof value.asset_id === 'string' ? value.asset_id.trim() : '';
  if (id === '' || NO_ASSET_ID.test(id)) throw new UserRefusal('素材 ID 无效，请重新上传');
  return { asset_id: id };
}

/** The references of a request, each with one of these roles; none when missing. */
export function refs(value: unknown, roles: readonly string[]): GenerationV2Reference[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw new UserRefusal('素材引用必须是数组');
  return value.map((item) => {
    const reference = record(item);
    if (!reference) throw new UserRefusal('素材引用格式不正确');
    allowedKeys(reference, ['role', 'asset_id', 'url']);
    const role = roles.find((name) => name === reference.role);
    if (role === undefined) throw new UserRefusal('素材角色不受支持');
    return { role, ...assetSource(reference) };
  });
}

export function workflowAsset(value: unknown): WorkflowAsset {
  const asset = record(value);
  if (!asset) throw new UserRefusal('专用素材引用格式不正确');
  allowedKeys(asset, ['asset_id', 'url']);
  return assetSource(asset);
}

const metadataKeys = [
  'client_result_flow',
  'display_output_count',
  'slice_cols',
  'slice_rows',
  'tile_ratio',
  'tile_aspect_ratio',
];

export type ImageMetadata = Record<string, string | number>;

/** How a picture that holds a grid is to be cut; undefined when the request says nothing about it. */
export function imageMetadata(value: unknown): ImageMetadata | undefined {
  if (value === undefined) return undefined;
  const params = record(value);
  if (!params) throw new UserRefusal('图片工作流参数格式不正确');
  allowedKeys(params, metadataKeys);
  const metadata: ImageMetadata = {};
  for (const key of Object.keys(params).filter((name) => isGiven(params, name))) {
    const entry = params[key];
    if (typeof entry !== 'string' && typeof entry !== 'number') {
      throw new UserRefusal('图片工作流参数必须是字符串或数字');
    }
    if (typeof entry === 'number' && !Number.isFinite(entry)) throw new UserRefusal('图片工作流数字参数无效');
    metadata[key] = entry;
  }
  return metadata;
}

/** A text field, trimmed; an optional one that is missing gives an empty text. */
export function workflowText(value: unknown, label: string, required = false): string {
  if (value === undefined && !required) return '';
  if (typeof value === 'string' && (!required || value.trim() !== '')) return value.trim();
  throw new UserRefusal(`${label}必须为${required ? '非空' : ''}字符串`);
}
