import { nodeText } from '../document/canvasNodes';
import type { Editor } from '../editor/createEditor';

export async function openTextEdit({ document, state }: Editor, nodeId: string): Promise<void> {
  // Waits for the queue, which may hold the text just typed into the card.
  await document.flushLayout();
  const node = document.findNode(nodeId);
  if (node) state.setState({ textEdit: { nodeId, baseText: nodeText(node) } });
}

export async function writeNodeText({ document, unsavedTexts }: Editor, nodeId: string, text: string) {
  const saved = await document.writeNodePayload(nodeId, { markdown: text, text }, 'edit');
  if (saved) unsavedTexts.delete(nodeId);
  return saved;
}

/** Saves and closes the full-size editor, or returns why it could not. Never overwrites a change made meanwhile. */
export async function saveTextEdit(editor: Editor, text: string): Promise<string> {
  const { textEdit } = editor.state.getState();
  const node = textEdit && editor.document.findNode(textEdit.nodeId);
  if (!textEdit || node?.type !== 'markdown') return '原文档已删除';
  if (![textEdit.baseText, text].includes(nodeText(node))) return '原文档已更新，请重新打开后编辑';
  if (!(await writeNodeText(editor, node.id, text))) return '保存失败，请重试。草稿已保留。';
  editor.state.setState({ textEdit: null });
  return '';
}
