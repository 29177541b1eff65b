/*
 * Turns loosely typed form input and a capability into the body of an OMNI request, and recognises
 * one exact error reply. The builder checks the capability first, then the form's fields, then the
 * media against both, so the object at its end is reached only when nothing was refused. That
 * object names its fields one by one, so that an extra field of the input is never passed on.
 */
import { UserRefusal } from '../errors/customerMessage';
import { safeHttpsUrl } from '../values/addresses';
import { wireBusinessMode } from '../values/businessMode';
import { asPlainObject, type PlainRecord } from '../values/records';
import { ensure, ensureRequestId } from './ensure';
import { OMNI_DURATION, omniCapability, omniRequiredFields } from './omni';

/**
 * A value that isn't a string becomes the empty text, so a prompt of null is refused in the same
 * way as a blank one.
 */
const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

/** The one address of a medium, as it was typed; the empty text when none is given. */
function omniMediaUrl(value: unknown, label: string): string {
  // A lone value and a list are treated alike: 'u' and ['u'] both become ['u']. Only undefined or
  // an empty list means "none given"; null becomes [null] and goes on to the address check.
  const given = value === undefined ? [] : [value].flat();
  if (given.length === 0) return '';
  if (given.length > 1) throw new UserRefusal(`${label}最多支持 1 个`);
  if (!safeHttpsUrl(given[0])) throw new UserRefusal(`${label}必须使用有效的 HTTPS URL`);
  return trimmed(given[0]);
}

export type OmniRequest = ReturnType<typeof buildOmniRequest>;

/** The only body that is sent for OMNI by capability. Throws at the first problem. */
export function buildOmniRequest(input: PlainRecord, capability: unknown) {
  const parsed = omniCapability(capability);
  if (!parsed?.selectable) throw new UserRefusal(parsed?.disabledReason ?? '服务端未返回可用的 OMNI 能力');
  if (input.model !== parsed.model) throw new UserRefusal('OMNI 模型与服务端能力不匹配');
  ensure(
    ['domestic', 'crossBorder', 'cross'].some((mode) => mode === input.business_mode),
    'business_mode_invalid',
  );
  ensure(input.workspace === undefined || input.workspace === 'video', 'workspace_invalid');
  ensure(input.output_count === undefined || input.output_count === 1, 'output_count_invalid');
  const clientRequestId = ensureRequestId(input.client_request_id);
  const prompt = trimmed(input.prompt);
  if (!prompt) throw new UserRefusal('请填写 OMNI 提示词');
  // The number itself passes, and so does its exact text with spaces around it. The comparison is
  // of texts, so '10.0' is refused.
  if (input.duration !== OMNI_DURATION && trimmed(input.duration) !== String(OMNI_DURATION)) {
    throw new UserRefusal('OMNI 时长仅支持 10 秒');
  }
  const { aspect_ratio: snakeRatio, aspectRatio: camelRatio } = input;
  // Either spelling is enough, and both may be given if they agree. A conflict is refused because
  // the next step would otherwise silently prefer the first.
  if (snakeRatio !== undefined && camelRatio !== undefined && snakeRatio !== camelRatio) {
    throw new UserRefusal('OMNI 画面比例参数冲突');
  }
  const ratio = parsed.options.ratios.find((known) => known === (snakeRatio ?? camelRatio));
  if (!ratio) throw new UserRefusal('OMNI 画面比例不受支持');
  // ' 720P ' becomes '720p' before it is compared, and this lower-case form is also what the body
  // carries.
  const resolution = trimmed(input.resolution).toLowerCase();
  if (!parsed.options.resolutions.includes(resolution)) throw new UserRefusal('OMNI 分辨率仅支持 720p');

  // Both addresses are checked before the capability's limits, so a malformed address is reported
  // first even where that medium isn't supported.
  const [images, video] = [omniMediaUrl(input.images, '参考图片'), omniMediaUrl(input.video, '参考视频')];
  if (images && parsed.maxImages === 0) throw new UserRefusal('当前 OMNI 能力不支持参考图片');
  if (video && !parsed.supportsVideoInput) throw new UserRefusal('当前 OMNI 能力不支持参考视频');
  const required = omniRequiredFields(capability);
  if (!images && required.includes('images')) throw new UserRefusal('请添加 OMNI 必需的参考图片');
  if (!video && required.includes('video')) throw new UserRefusal('请添加 OMNI 必需的参考视频');

  return {
    model: parsed.model,
    business_mode: wireBusinessMode(input.business_mode),
    workspace: 'video',
    output_count: 1,
    client_request_id: clientRequestId,
    prompt,
    duration: OMNI_DURATION,
    aspect_ratio: ratio,
    resolution,
    ...(images ? { images } : {}),
    ...(video ? { video } : {}),
  };
}

const PARAMETER_REFUSAL = {
  allowed: false,
  error_code: 'OMNI_INVALID_PARAMETERS',
  task_id: null,
  charged: false,
  charged_points: 0,
  terminal: true,
  retryable: false,
};

/** Only this exact reply proves that nothing was accepted or charged. */
export function isOmniParameterRefusal(error: unknown): boolean {
  const { status, payload } = asPlainObject(error);
  const { reason, ...rest } = asPlainObject(payload);
  const expected = Object.entries(PARAMETER_REFUSAL);
  // Equal counts rule out extra fields, and strict equality rules out missing ones: an absent
  // `task_id` is undefined, not null. `reason` is set apart because its text varies; it only has
  // to be filled.
  const isExact =
    Object.keys(rest).length === expected.length && expected.every(([name, value]) => rest[name] === value);
  return status === 400 && trimmed(reason) !== '' && isExact;
}
