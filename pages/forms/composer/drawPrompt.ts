import type { ComposerImageRef } from './ComposerImageRef';
import { createReferenceChip, showReferencePicture } from './createReferenceChip';
import { changedSpan, editorNodeText } from './editorText';
import { type PromptSegment, referenceTokensOf, splitPromptSegments } from './referenceTokens';

/** Makes an editor show a prompt. What is right already is kept, so pictures don't flicker and long texts are fast. */
export function drawPrompt(
  editor: HTMLElement,
  prompt: string,
  references: readonly ComposerImageRef[],
): void {
  let next = editor.firstChild;
  const put = (kept: boolean, make: () => Node) => {
    if (kept && next) next = next.nextSibling;
    else editor.insertBefore(make(), next);
  };
  for (const segment of splitPromptSegments(prompt, references)) {
    if ('image' in segment) {
      put(isLanding(next), createLanding);
      put(keepsChip(next, segment), () => createReferenceChip(segment.image, segment.token));
    } else if (segment.text !== '') {
      put(keepsText(next, segment.text), () => document.createTextNode(segment.text));
    }
  }
  // A break at the end gives an empty last line its height.
  const end = editor.lastChild instanceof HTMLBRElement ? editor.lastChild : document.createElement('br');
  while (next && next !== end) {
    const rest = next;
    next = next.nextSibling;
    rest.remove();
  }
  if (!end.isConnected) editor.append(end);
}

function keepsText(node: Node | null, text: string): boolean {
  if (!(node instanceof Text)) return false;
  if (node.data !== text) {
    const { start, endBefore, endAfter } = changedSpan(node.data, text);
    node.replaceData(start, endBefore - start, text.slice(start, endAfter));
  }
  return true;
}

function keepsChip(node: Node | null, { image, token }: Extract<PromptSegment, { token: string }>): boolean {
  if (!(node instanceof HTMLElement) || node.dataset.token !== token) return false;
  showReferencePicture(node, image);
  return true;
}

/**
 * A zero-size image before each chip. The browser can't place a caret between the start of a line and a chip, but
 * it can beside an image.
 */
function createLanding(): HTMLElement {
  const landing = document.createElement('img');
  landing.alt = '';
  landing.style.cssText = 'display: inline; width: 0; height: 0';
  return landing;
}

const isLanding = (node: Node | null | undefined): node is HTMLImageElement =>
  node instanceof HTMLImageElement;

/**
 * The positions on both sides of a landing look the same. Moves the caret, or the selection's end, to the far one.
 */
export function passLanding(selection: Selection, step: -1 | 1, extend: boolean): void {
  const { focusNode: node, focusOffset: offset } = selection;
  if (!node || (node instanceof Text && offset !== (step < 0 ? 0 : node.length))) return;
  const beside =
    node instanceof Text
      ? node[step < 0 ? 'previousSibling' : 'nextSibling']
      : node.childNodes[step < 0 ? offset - 1 : offset];
  if (!isLanding(beside) || !beside.parentNode) return;
  const index = [...beside.parentNode.childNodes].indexOf(beside) + (step < 0 ? 0 : 1);
  selection[extend ? 'extend' : 'collapse'](beside.parentNode, index);
}

/** Pictures can change while the text doesn't; a chip whose picture is gone becomes text again. */
export function refreshChips(editor: HTMLElement, references: readonly ComposerImageRef[]): void {
  for (const chip of editor.querySelectorAll<HTMLElement>('[data-token]')) {
    const token = editorNodeText(chip);
    const image = references.find((reference) => referenceTokensOf(reference).includes(token));
    if (image) showReferencePicture(chip, image);
    else chip.replaceWith(token);
  }
}
