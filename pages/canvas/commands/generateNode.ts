import { referenceNodesOf } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';
import type { CanvasGenerationForm } from '../models/CanvasGenerationForm';

/**
 * Orders what the form or the derived card asks for, once the linked cards are finished and their texts stored: the
 * service would use their former content.
 */
export async function generateNode(
  { document, drafts, media, notify, texts }: Editor,
  nodeId: string,
  form: CanvasGenerationForm,
): Promise<void> {
  const { [nodeId]: { prompt, settings, images } = {}, ...others } = drafts.getState();
  const derivative = document.findNode(nodeId)?.editor_state.canvas_derivative_spec;
  const sources = derivative
    ? document.getState().nodes.filter(({ id }) => id === derivative.source_node_id)
    : referenceNodesOf(nodeId, document.getState());
  if (sources.some(media.isAtWork)) return notify('连接的节点正在处理，请等它完成后再生成');
  if (derivative) return void document.runNode(nodeId);
  const linkedTexts = sources
    .filter(({ id }) => others[id]?.text !== undefined)
    .map(({ id }) => texts.saveDraft(id));
  const onSaved = () => drafts.settle(nodeId, { prompt, settings, images });
  await document.submitGeneration(nodeId, form, images, onSaved, Promise.all(linkedTexts));
}
