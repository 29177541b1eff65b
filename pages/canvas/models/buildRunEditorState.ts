import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { isVisualNode } from '../document/canvasNodes';
import { buildSchemaVideoState } from './buildSchemaVideoState';
import type { CanvasGenerationForm } from './CanvasGenerationForm';
import { requirePrompt } from './generationSources';
import { modelOptionsFor, qualityOptions } from './modelOptionsFor';
import { checkReferenceImages, isSchemaModel, isUsableModel, WORKFLOW_MODEL_KEY } from './modelRoutes';
import { stripSchemaFields } from './schemaFields';

/**
 * Validates a request against its model and returns the editor state to save before the run. `extraImages` counts the
 * reference images that are attached but not yet among the sources.
 */
export function buildRunEditorState(
  node: CanvasNode,
  models: readonly CanvasModelRoute[],
  form: CanvasGenerationForm,
  sources: readonly CanvasNode[] = [],
  extraImages = 0,
): CanvasEditorState {
  if (!isVisualNode(node)) throw new UserRefusal('当前画布尚未接入文本或音频生成');
  const route = models.find(({ key }) => key === form.model);
  if (!isUsableModel(node, route)) throw new UserRefusal('请选择服务端已启用的模型');
  checkReferenceImages(route, sources, extraImages);
  if (isSchemaModel(node, route))
    return buildSchemaVideoState(stripSchemaFields(node, models), route, form, sources, extraImages);

  requirePrompt(form.prompt, sources);
  const isVideo = node.type === 'video';
  const { resolutions, ratios, counts, durations } = modelOptionsFor(
    node,
    route,
    form.resolution,
    form.count,
  );
  if (resolutions.length === 0 || ratios.length === 0 || (isVideo && durations.length === 0))
    throw new UserRefusal('服务端未提供完整生成规格，暂不可生成');
  if (!resolutions.includes(form.resolution) || !ratios.includes(form.ratio) || !counts.includes(form.count))
    throw new UserRefusal('当前模型不支持所选规格，请重新选择');

  const state: CanvasEditorState = {
    ...node.editor_state,
    message: form.prompt.trim(),
    logical_model_key: route.key,
    aspect_ratio: form.ratio,
    resolution: form.resolution,
    generate_count: form.count,
    size: isVideo || route.key === WORKFLOW_MODEL_KEY ? '' : form.resolution,
  };
  if (!isVideo) {
    const quality = qualityOptions(route).find((option) => option === form.params.quality);
    if (form.params.quality && !quality) throw new UserRefusal('当前模型不支持所选图片画质');
    return { ...state, quality };
  }
  const seconds = durations.find((option) => option === form.params.duration_seconds);
  if (!seconds) throw new UserRefusal('请选择服务端允许的视频时长');
  const hasAudio = form.params.generate_audio === true;
  if (hasAudio && !route.request_fields?.includes('generate_audio'))
    throw new UserRefusal('当前模型未开放生成声音');
  return { ...state, duration_seconds: seconds, generate_audio: hasAudio };
}
