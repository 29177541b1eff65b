import type { ComposerImageRef } from './ComposerImageRef';
import { createReferenceChip, showReferencePicture } from './createReferenceChip';
import { changedSpan, editorNodeText } from './editorText';
import { referenceTokensOf, splitPromptSegments } from './referenceTokens';

/** Makes an editor show a prompt. What is right already is kept, so pictures don't flicker and long texts are fast. */
export function drawPrompt(
  editor: HTMLElement,
  prompt: string,
  references: readonly ComposerImageRef[],
): void {
  let next = editor.firstChild;
  for (const segment of splitPromptSegments(prompt, references)) {
    if ('text' in segment) {
      if (segment.text === '') continue;
      if (next instanceof Text) {
        changeText(next, segment.text);
        next = next.nextSibling;
      } else editor.insertBefore(document.createTextNode(segment.text), next);
    } else if (next instanceof HTMLElement && next.dataset.token === segment.token) {
      showReferencePicture(next, segment.image);
      next = next.nextSibling;
    } else editor.insertBefore(createReferenceChip(segment.image, segment.token), next);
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

function changeText(node: Text, text: string): void {
  if (node.data === text) return;
  const { start, endBefore, endAfter } = changedSpan(node.data, text);
  node.replaceData(start, endBefore - start, text.slice(start, endAfter));
}

/** Pictures can change under a text that stays; what has lost its picture is text again. */
export function refreshChips(editor: HTMLElement, references: readonly ComposerImageRef[]): void {
  for (const chip of editor.querySelectorAll<HTMLElement>('[data-token]')) {
    const token = editorNodeText(chip);
    const image = references.find((reference) => referenceTokensOf(reference).includes(token));
    if (image) showReferencePicture(chip, image);
    else chip.replaceWith(token);
  }
}
