import { referenceNodesOf } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';
import type { CanvasGenerationForm } from '../models/CanvasGenerationForm';

/** Orders what the form asks for, once the linked cards' texts are stored: the service would use their former words. */
export async function generateNode(
  { document, drafts, notify, texts }: Editor,
  nodeId: string,
  form: CanvasGenerationForm,
): Promise<void> {
  const { [nodeId]: { prompt, settings, images } = {}, ...others } = drafts.getState();
  const unsaved = referenceNodesOf(nodeId, document.getState()).filter(
    ({ id }) => others[id]?.text !== undefined,
  );
  if (unsaved.length > 0) {
    const areSaved = await Promise.all(unsaved.map(({ id }) => texts.saveDraft(id)));
    if (!areSaved.every(Boolean)) return notify('连接的文本尚未保存，请稍后再生成');
  }
  const onSaved = () => drafts.settle(nodeId, { prompt, settings, images });
  await document.submitGeneration(nodeId, form, images, onSaved);
}
