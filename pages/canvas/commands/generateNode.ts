import { referenceNodesOf } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';
import { BRIEF_NOTICE_MS } from '../editor/editorState';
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
  const unsaved = sources.filter(({ id }) => others[id]?.text !== undefined);
  if (unsaved.length > 0) {
    // They wait for the orders that are being prepared with their former words.
    if (document.getState().submittingNodeIds.length > 0)
      notify('其他节点提交后，会自动继续生成', BRIEF_NOTICE_MS);
    const areSaved = await Promise.all(unsaved.map(({ id }) => texts.saveDraft(id)));
    if (!areSaved.every(Boolean)) return notify('连接的文本尚未保存，请稍后再生成');
  }
  const onSaved = () => drafts.settle(nodeId, { prompt, settings, images });
  await document.submitGeneration(nodeId, form, images, onSaved);
}
