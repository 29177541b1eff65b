import { nodeText } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';

/** The full-size editor writes the same draft as the card, so it begins with a text that could not be saved. */
export function openTextEdit({ document, drafts, state }: Editor, nodeId: string): void {
  const node = document.findNode(nodeId);
  const { text, baseText } = drafts.getState()[nodeId] ?? {};
  if (node) state.setState({ textEdit: { nodeId, storedText: nodeText(node), draft: { text, baseText } } });
}

/** Closes the full-size editor without what was typed there. */
export function cancelTextEdit({ document, drafts, state }: Editor): void {
  const { textEdit } = state.getState();
  state.setState({ textEdit: null });
  if (!textEdit) return;
  const { nodeId, draft } = textEdit;
  const node = document.findNode(nodeId);
  // The card's own text may have been saved meanwhile.
  const isSaved = node && nodeText(node) === draft.text;
  drafts.update(nodeId, isSaved ? { text: undefined, baseText: undefined } : draft);
}

/** Saves and closes the full-size editor, or returns why it could not. Never overwrites a change made meanwhile. */
export async function saveTextEdit({ document, state, texts }: Editor, text: string): Promise<string> {
  const { textEdit } = state.getState();
  const node = textEdit && document.findNode(textEdit.nodeId);
  if (!textEdit || node?.type !== 'markdown') return '原文档已删除';
  if (![textEdit.storedText, textEdit.draft.text, text].includes(nodeText(node)))
    return '原文档已更新，请重新打开后编辑';
  if (!(await texts.save(node.id, text))) return '保存失败，请重试。草稿已保留。';
  state.setState({ textEdit: null });
  return '';
}
