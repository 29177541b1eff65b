import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isHttpUrlWithHost } from '../../../contracts/values/addresses';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject } from '../../../contracts/values/records';
import { isVideoNode, isVisualNode } from '../document/canvasNodes';
import type { CanvasGenerationForm } from './CanvasGenerationForm';
import { referenceVideoDuration, requirePrompt } from './generationSources';
import {
  DURATION_FIELDS,
  isBooleanField,
  isParamsField,
  paramName,
  RATIO_FIELDS,
  RESOLUTION_FIELDS,
  schemaExtraFields,
  schemaFieldNames,
  withSchemaField,
} from './schemaFields';

/** The service takes these from the message, the length and the linked nodes. */
const UNSTORED_FIELDS = ['prompt', ...DURATION_FIELDS, 'image_url', 'video_url', 'urls'];
const ADDRESS_FIELDS = ['download_url', 'video_url', 'image_url', 'url', 'preview_url'];

const isEmpty = (value: unknown): boolean => value === undefined || value === null || value === '';

function checkMediaSources(
  route: CanvasModelRoute,
  sources: readonly CanvasNode[],
  extraImages: number,
): void {
  const { required_fields: required = [], limits = {} } = route;
  const images = sources.filter(({ type }) => type === 'image').length + extraImages;
  const videos = sources.filter(isVideoNode).length;
  if (required.includes('image_url') && images === 0) throw new UserRefusal('请连接主体参考图');
  if (required.includes('video_url') && videos === 0) throw new UserRefusal('请连接动作参考视频');
  const maxVideos = limits.max_reference_videos ?? limits.max_video_count ?? Infinity;
  if (videos > maxVideos) throw new UserRefusal(`参考视频数量超出限制：最多 ${maxVideos} 个`);
  const hasAddress = (source: CanvasNode) =>
    isHttpUrlWithHost(recordText(source.current_payload, ADDRESS_FIELDS));
  if (!sources.filter(isVisualNode).every(hasAddress))
    throw new UserRefusal('上游参考素材尚无可用云端地址，请先上传素材');
}

function checkedDuration(
  route: CanvasModelRoute,
  form: CanvasGenerationForm,
  sources: readonly CanvasNode[],
) {
  const isFromReference = route.duration_source === 'reference_video';
  const seconds = isFromReference ? referenceVideoDuration(sources) : form.params.duration_seconds;
  if (typeof seconds !== 'number' || !Number.isFinite(seconds) || seconds <= 0)
    throw new UserRefusal(
      isFromReference ? '参考视频缺少有效真实时长，请重新上传素材' : '视频时长必须是有效正数',
    );
  const { min, max, fixed } = asPlainObject(route.limits?.duration_seconds);
  if (seconds < Number(min ?? 0) || seconds > Number(max ?? Infinity) || seconds !== Number(fixed ?? seconds))
    throw new UserRefusal('视频时长超出当前模型范围');
  return seconds;
}

/** The value of a field, or undefined when it has none and needs none. */
function checkedValue(route: CanvasModelRoute, field: string, given: unknown): unknown {
  const value = isEmpty(given) ? route.field_schema?.[field]?.default : given;
  if (isEmpty(value)) {
    if (isParamsField(field) && route.required_fields?.includes(field))
      throw new UserRefusal(`缺少模型必填字段：${field}`);
    return undefined;
  }
  const allowed = route.enum_options?.[field];
  if (allowed?.length && !allowed.includes(value)) throw new UserRefusal(`当前模型不支持所选规格：${field}`);
  if (isBooleanField(route, field) && typeof value !== 'boolean')
    throw new UserRefusal(`${field} 必须是布尔值`);
  return value;
}

/** The editor state for a video model that describes its own fields. */
export function buildSchemaVideoState(
  stripped: CanvasEditorState,
  route: CanvasModelRoute,
  form: CanvasGenerationForm,
  sources: readonly CanvasNode[],
  extraImages: number,
): CanvasEditorState {
  if (route.required_fields?.includes('prompt')) requirePrompt(form.prompt, sources);
  checkMediaSources(route, sources, extraImages);
  const seconds = checkedDuration(route, form, sources);

  function formValue(field: string): unknown {
    if (DURATION_FIELDS.includes(field)) return seconds;
    if (RATIO_FIELDS.includes(field)) return form.ratio;
    return RESOLUTION_FIELDS.includes(field) ? form.resolution : form.params[paramName(field)];
  }

  const extraFields = schemaExtraFields(route);
  let state: CanvasEditorState = {
    ...stripped,
    logical_model_key: route.key,
    message: form.prompt.trim(),
    generate_count: 1,
    duration_seconds: seconds,
    resolution: '',
    aspect_ratio: '',
    generate_audio: undefined,
    params: {},
    video_fields: {},
  };
  for (const field of schemaFieldNames(route)) {
    const value = checkedValue(route, field, formValue(field));
    if (value === undefined || UNSTORED_FIELDS.includes(field)) continue;
    if (RATIO_FIELDS.includes(field)) state.aspect_ratio = String(value);
    else if (RESOLUTION_FIELDS.includes(field)) state.resolution = String(value);
    else if (isParamsField(field) || extraFields.includes(field))
      state = withSchemaField(state, field, value);
    else state[field] = value;
  }
  if (form.count !== 1) throw new UserRefusal('当前模型只支持生成一段视频');
  return state;
}
