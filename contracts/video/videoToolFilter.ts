import { UserRefusal } from '../errors/customerMessage';
import { fieldNameKey, filterFields } from '../legacy/forbiddenFields';
import { withoutFields } from '../legacy/withoutFields';
import { firstFieldText } from '../values/fieldText';
import { type PlainRecord, record } from '../values/records';
import type { VideoCapability } from './videoCapabilities';

/** Parameters that the service may describe but this client doesn't support, by model. */
const VIDEO_TOOL_UNSUPPORTED_FIELDS = new Map<unknown, string[]>([
  ['video_upscale_hd', ['enhance_mode', 'keep_audio', 'target_fps', 'output_format']],
  ['video_replace_person', ['preserve_action', 'preserve_background', 'body_region']],
]);

/** The service takes the processed range from the video's real duration. In the form of `fieldNameKey`. */
const PROCESSING_AMOUNT_FIELDS = [
  'frameloadcap',
  'loadseconds',
  'loadingseconds',
  'runninghubframeloadcap',
  'runninghubloadseconds',
];

function unsupportedBy(model: unknown): (name: unknown) => boolean {
  const keys = VIDEO_TOOL_UNSUPPORTED_FIELDS.get(model)?.map(fieldNameKey) ?? [];
  return (name) => typeof name === 'string' && keys.includes(fieldNameKey(name));
}

/** Hides unsupported parameters from a tool's form, and switches the tool off when one of them is required. */
export function filterVideoToolCapability(capability: VideoCapability | null): VideoCapability | null {
  if (!capability || !VIDEO_TOOL_UNSUPPORTED_FIELDS.has(capability.model)) return capability;
  const isUnsupported = unsupportedBy(capability.model);
  const { required_fields: required, optional_fields: optional } = capability;
  if (Array.isArray(required) && required.some(isUnsupported)) {
    const disabled_reason = '服务端要求的处理参数尚未受支持，请联系管理员更新能力配置。';
    return { ...capability, enabled: false, available: false, disabled_reason };
  }
  const filtered = { ...capability };
  for (const name of ['field_schema', 'enum_options']) {
    const table = record(capability[name]);
    if (table) filtered[name] = withoutFields(table, Object.keys(table).filter(isUnsupported));
  }
  if (Array.isArray(optional)) filtered.optional_fields = optional.filter((name) => !isUnsupported(name));
  return filtered;
}

/** A copy without the tool's unsupported fields, at any depth. Refuses a body that sets the processed range. */
export function stripVideoToolUnsupportedFields(body: PlainRecord): PlainRecord {
  const isUnsupported = unsupportedBy(firstFieldText(body, ['model', 'model_id']));
  return filterFields(body, (name) => {
    if (PROCESSING_AMOUNT_FIELDS.includes(fieldNameKey(name))) {
      throw new UserRefusal('视频处理范围由服务端根据真实时长确定，请移除不支持的处理数量参数。');
    }
    return !isUnsupported(name);
  }) as PlainRecord;
}
