import type { CanvasEditorState, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { surroundings } from '../../base/surroundings';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import { type NodeDraft, withSettings } from '../document/createNodeDrafts';
import { buildRunEditorState } from '../models/buildRunEditorState';
import { type CanvasGenerationForm, formFromEditorState } from '../models/CanvasGenerationForm';
import { hasTextSource, referenceVideoDuration } from '../models/generationSources';
import { checkReferenceImages, isSchemaModel } from '../models/modelRoutes';
import { normalizeEditorState } from '../models/normalizeEditorState';

/** The generation that a node stands for, with its draft. Toolbar, inspector and composer all show this one. */
export interface NodeRequest {
  node: CanvasNode;
  models: readonly CanvasModelRoute[];
  model: CanvasModelRoute | undefined;
  sources: readonly CanvasNode[];
  settings: CanvasEditorState;
  form: CanvasGenerationForm;
  /** The attached images that are not on the canvas yet. */
  images: readonly ComposerImageRef[];
  isPromptMissing: boolean;
  /** Why the request would be refused, apart from a missing prompt; empty when it passes. */
  problem: string;
}

interface RequestInputs {
  node: CanvasNode;
  models: readonly CanvasModelRoute[];
  sources: readonly CanvasNode[];
  draft: NodeDraft | undefined;
  linkedImageIds: readonly string[] | undefined;
}

function storedSettings(node: CanvasNode, models: readonly CanvasModelRoute[]): CanvasEditorState {
  const state = node.editor_state;
  if (state.logical_model_key) return normalizeEditorState(node, models);
  const filled = { resolution: state.resolution || undefined, aspect_ratio: state.aspect_ratio || undefined };
  return normalizeEditorState({ ...node, editor_state: { ...state, ...filled } }, models);
}

export function nodeRequest({
  node,
  models,
  sources,
  draft = {},
  linkedImageIds = [],
}: RequestInputs): NodeRequest {
  const changed = { ...node, editor_state: withSettings(node.editor_state, draft.settings) };
  const settings = { ...storedSettings(changed, models), generate_count: 1 };
  const model = models.find(({ key }) => key === settings.logical_model_key);
  const isSchema = isSchemaModel(node, model);
  if (isSchema && model?.duration_source === 'reference_video')
    settings.duration_seconds = referenceVideoDuration(sources);
  const prompt = draft.prompt ?? node.editor_state.message ?? node.current_payload?.prompt ?? '';
  const form = formFromEditorState(settings, prompt);
  const images = (draft.images ?? []).filter(({ id }) => !linkedImageIds.includes(id));
  const needsPrompt = !isSchema || model?.required_fields?.includes('prompt') === true;

  let problem = '';
  try {
    buildRunEditorState(node, models, { ...form, prompt: prompt.trim() || '…' }, sources, images.length);
  } catch (error) {
    problem = failureMessage(error, '当前规格不可用').text;
  }
  const isPromptMissing = needsPrompt && !prompt.trim() && !hasTextSource(sources);
  return { node, models, model, sources, settings, form, images, isPromptMissing, problem };
}

export const settingsForModel = ({ node, models, settings }: NodeRequest, key: string): CanvasEditorState =>
  normalizeEditorState({ ...node, editor_state: settings }, models, key);

/** The files as attachments. Refuses all of them when one is no image or the model takes fewer. */
export function referenceImagesFrom(
  { model, sources, images }: NodeRequest,
  files: readonly File[],
): ComposerImageRef[] {
  if (files.some(({ type }) => !type.startsWith('image/')))
    throw new UserRefusal('参考素材必须是可上传的图片文件');
  checkReferenceImages(model, sources, images.length + files.length);
  return files.map((file) => ({
    id: `${surroundings.now()}-${surroundings.randomUuid().slice(0, 8)}`,
    file,
    url: '',
    fileName: file.name,
    role: 'reference',
    label: '',
    insertedToken: '',
  }));
}
