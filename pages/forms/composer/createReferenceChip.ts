import { scaledPreviews } from '../../ui/scaledPreviews';
import type { ComposerImageRef } from './ComposerImageRef';
import styles from './ReferenceChip.module.css';

const REMOVE = '移除引用';

/**
 * A picture in the text of a prompt: one character for the caret, a token for the service. It is made of plain
 * elements, since the content of an editor belongs to the browser and not to React.
 */
export function createReferenceChip(image: ComposerImageRef, token: string): HTMLElement {
  const chip = document.createElement('span');
  chip.className = styles.chip ?? '';
  chip.contentEditable = 'false';
  chip.dataset.token = token;
  const label = document.createElement('span');
  const cross = document.createElement('span');
  cross.className = styles.cross ?? '';
  cross.title = REMOVE;
  cross.dataset.cross = '';
  chip.append(document.createElement('span'), label, cross);
  showReferencePicture(chip, image);
  return chip;
}

/** Fills a chip, or updates it from its picture. */
export function showReferencePicture(chip: HTMLElement, { url, label }: ComposerImageRef): void {
  if (chip.title !== label) {
    chip.title = label;
    chip.children[1]?.replaceChildren(label);
  }
  const shown = chip.firstElementChild;
  if (url ? shown instanceof HTMLImageElement && shown.src === url : shown?.textContent) return;
  shown?.replaceWith(url ? pictureOf(url) : standIn());
}

function pictureOf(url: string): HTMLElement {
  const picture = document.createElement('img');
  // Decode synchronously, so a re-created chip doesn't flicker.
  picture.decoding = 'sync';
  picture.draggable = false;
  picture.alt = '';
  picture.sizes = '18px';
  picture.srcset = scaledPreviews(url) ?? '';
  picture.src = url;
  return picture;
}

function standIn(): HTMLElement {
  const box = document.createElement('span');
  box.className = styles.box ?? '';
  box.textContent = '图';
  box.ariaHidden = 'true';
  return box;
}

/** The cross under the pointer. */
export function crossAt({ target }: Event): Element | null {
  return target instanceof Element ? target.closest('[data-cross]') : null;
}
