/** Reads and addresses the content of a prompt's editor: texts, and chips that stand for a token each. */

/** The text that one node of the editor stands for. */
export function editorNodeText(node: Node): string {
  if (node instanceof Text) return node.data;
  if (!(node instanceof HTMLElement)) return '';
  if (node.dataset.token !== undefined) return node.dataset.token;
  return node instanceof HTMLBRElement ? '\n' : Array.from(node.childNodes, editorNodeText).join('');
}

/** A trailing break isn't user content: it only gives the last line its height. */
const contentOf = (editor: HTMLElement): Node[] => {
  const nodes = [...editor.childNodes];
  return nodes.at(-1) instanceof HTMLBRElement ? nodes.slice(0, -1) : nodes;
};

export const serializeEditorText = (editor: HTMLElement): string =>
  contentOf(editor).map(editorNodeText).join('');

/** The selected range, when it lies in this editor. */
export function rangeWithin(editor: HTMLElement): Range | undefined {
  const selection = getSelection();
  if (!selection?.rangeCount) return;
  const range = selection.getRangeAt(0);
  return editor.contains(range.commonAncestorContainer) ? range : undefined;
}

/** Where the range starts, or ends, in the editor's text. */
export function caretTextOffset(editor: HTMLElement, range: Range, toEnd = false): number {
  const container = toEnd ? range.endContainer : range.startContainer;
  const offset = toEnd ? range.endOffset : range.startOffset;
  let length = 0;
  for (const [index, node] of contentOf(editor).entries()) {
    if (container === editor && index >= offset) break;
    if (node === container) return length + offset;
    length += editorNodeText(node).length;
    if (node.contains(container)) break;
  }
  return length;
}

/** The "@" that was just typed before the caret. */
export function mentionTriggerRange(editor: HTMLElement): Range | undefined {
  const range = rangeWithin(editor);
  const text = range?.startContainer;
  if (!range?.collapsed || !(text instanceof Text) || text.data[range.startOffset - 1] !== '@') return;
  const trigger = range.cloneRange();
  trigger.setStart(text, range.startOffset - 1);
  return trigger;
}

export function placeCaretAtTextOffset(editor: HTMLElement, offset: number): void {
  const selection = getSelection();
  let remaining = Math.max(0, offset);
  for (const node of contentOf(editor)) {
    const { length } = editorNodeText(node);
    if (remaining <= length) {
      if (node instanceof Text) selection?.collapse(node, remaining);
      else
        selection?.collapse(
          editor,
          [...editor.childNodes].indexOf(node as ChildNode) + (remaining > 0 ? 1 : 0),
        );
      return;
    }
    remaining -= length;
  }
  selection?.collapse(editor, contentOf(editor).length);
}

/** Places the caret and scrolls to it. */
export function revealCaret(editor: HTMLElement, offset: number): void {
  placeCaretAtTextOffset(editor, offset);
  // A caret between two lines or beside a chip has no rectangle to measure.
  const mark = document.createElement('span');
  rangeWithin(editor)?.insertNode(mark);
  mark.scrollIntoView({ block: 'nearest' });
  mark.remove();
  editor.normalize();
  placeCaretAtTextOffset(editor, offset);
}

/** The part in which two texts differ. */
export function changedSpan(before: string, after: string) {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return { start, endBefore: before.length - end, endAfter: after.length - end };
}

/** The caret offset after the text has changed, keeping it beside the same characters. */
export function caretAfterChange(before: string, after: string, caret: number): number {
  const { start, endBefore, endAfter } = changedSpan(before, after);
  return caret <= start ? caret : endAfter + Math.max(0, caret - endBefore);
}
