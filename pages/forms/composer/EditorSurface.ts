import { isTextForField } from '../../ui/useFileDrop';
import type { ComposerImageRef } from './ComposerImageRef';
import { crossAt } from './createReferenceChip';
import { drawPrompt, passLanding, refreshChips } from './drawPrompt';
import {
  caretAfterChange,
  caretTextOffset,
  mentionTriggerRange,
  placeCaretAtTextOffset,
  rangeWithin,
  revealCaret,
  serializeEditorText,
} from './editorText';
import type { PromptHistory } from './PromptHistory';
import { insertWithSpacing, limitPromptText, normalizePromptText } from './promptText';
import { caretAfterRenaming, renumberReferenceTokens } from './referenceTokens';

interface SurfaceEvents {
  changed: (text: string) => void;
  /** An "@" was typed; none once it is gone or the caret has left it. */
  mentioned: (at: Range | undefined) => void;
}

/**
 * Editable text with inline pictures. The browser does the editing, so input methods, selection and deletion
 * behave normally; each edit is read back as plain text. During IME composition the content is neither read nor
 * redrawn.
 */
export class EditorSurface {
  readonly #editor: HTMLElement;
  readonly #history: PromptHistory;
  readonly #on: SurfaceEvents;
  #references: readonly ComposerImageRef[] = [];
  /** The content as plain text, as last read or drawn. */
  #text = '';
  #caretBefore = 0;
  #composing = false;
  /** What the page has asked to show since the composition began. */
  #withheld: Parameters<EditorSurface['show']> | undefined;
  /** The caret offset after a redraw without focus: setting a real selection would steal the focus. */
  #restingCaret: number | undefined;
  #trigger: Range | undefined;

  constructor(editor: HTMLElement, history: PromptHistory, on: SurfaceEvents) {
    this.#editor = editor;
    this.#history = history;
    this.#on = on;
    this.#draw('');
  }

  /** Adds the listeners; returns a function that removes them. */
  attach(): () => void {
    const stop = new AbortController();
    const listen = <Name extends keyof HTMLElementEventMap>(
      name: Name,
      listener: (event: HTMLElementEventMap[Name]) => void,
    ) => this.#editor.addEventListener(name, listener, { signal: stop.signal });
    listen('focus', this.#focused);
    listen('keydown', this.#keyDown);
    listen('beforeinput', this.#beforeInput);
    listen('input', this.#input);
    listen('compositionstart', this.#compositionStart);
    listen('compositionend', this.#compositionEnd);
    listen('copy', this.#copy);
    listen('cut', this.#copy);
    listen('paste', this.#paste);
    listen('dragstart', this.#dragStart);
    listen('mousedown', this.#press);
    listen('click', this.#click);
    document.addEventListener('selectionchange', this.#selectionChanged, { signal: stop.signal });
    return () => stop.abort();
  }

  /** Unchanged content is left alone, with its caret. */
  show(text: string, references: readonly ComposerImageRef[]): void {
    if (this.#composing) {
      this.#withheld = [text, references];
      return;
    }
    const before = this.#references;
    this.#references = references;
    if (text === this.#text) refreshChips(this.#editor, references);
    else {
      this.forgetMention();
      this.#draw(text, caretAfterRenaming(this.#text, text, this.caret(), before, references));
    }
  }

  /** The caret's place in the text; the end when there is none. */
  caret(): number {
    return this.#selection()[1];
  }

  focus(caret: number): void {
    this.#editor.focus({ preventScroll: true });
    revealCaret(this.#editor, caret);
  }

  /** In place of the "@" that was just typed, else of the selection, else at the end. */
  insertToken(token: string): void {
    const [start, end] = this.#trigger ? this.#offsetsOf(this.#trigger) : this.#selection();
    const text = normalizePromptText(insertWithSpacing(this.#text, token, start, end));
    this.#caretBefore = end;
    this.forgetMention();
    this.#edit(text, Math.min(text.length, start + token.length + 1));
  }

  /** Like `insertToken`, without adding spaces. */
  insertText(text: string): void {
    const range = this.#trigger && this.#offsetsOf(this.#trigger);
    this.forgetMention();
    this.#replaceSelection(text, 0, range);
  }

  /** Turns tokens that were typed, or whose picture came later, into chips. Never while the user is typing. */
  drawTypedTokens(): void {
    if (document.activeElement !== this.#editor && !this.#trigger) this.#draw(this.#text);
  }

  forgetMention(): void {
    if (!this.#trigger) return;
    this.#trigger = undefined;
    this.#on.mentioned(undefined);
  }

  #selection(): [start: number, end: number] {
    const range = rangeWithin(this.#editor);
    const caret = this.#restingCaret ?? this.#text.length;
    return range && this.#restingCaret === undefined ? this.#offsetsOf(range) : [caret, caret];
  }

  #offsetsOf(range: Range): [start: number, end: number] {
    return [caretTextOffset(this.#editor, range), caretTextOffset(this.#editor, range, true)];
  }

  #draw(text: string, caret = caretAfterChange(this.#text, text, this.caret())): void {
    drawPrompt(this.#editor, text, this.#references);
    this.#text = text;
    this.#markEmpty();
    if (document.activeElement === this.#editor) placeCaretAtTextOffset(this.#editor, caret);
    else this.#restingCaret = caret;
  }

  /** A programmatic edit. */
  #edit(text: string, caret: number, typedAt = 0): void {
    this.#draw(text, caret);
    this.focus(caret);
    this.#report(caret, typedAt);
  }

  #replaceSelection(insert: string, typedAt = 0, [start, end] = this.#selection()): void {
    if (!this.#editor.isContentEditable) return;
    const raw = this.#text.slice(0, start) + insert + this.#text.slice(end);
    const text = normalizePromptText(raw);
    this.#caretBefore = end;
    this.#edit(text, caretAfterChange(raw, text, start + insert.length), typedAt);
  }

  /** After an edit of the browser. `before`: the text that the page has. */
  #read(typedAt: number, before = this.#text): void {
    const raw = serializeEditorText(this.#editor);
    this.#text = raw;
    const text = normalizePromptText(raw);
    if (text !== raw) this.#draw(text);
    this.#markEmpty();
    // A cancelled composition is not a change.
    if (text !== before) this.#report(this.caret(), typedAt);
    this.#trigger = mentionTriggerRange(this.#editor);
    this.#on.mentioned(this.#trigger);
  }

  #report(caret: number, typedAt: number): void {
    this.#history.record({ text: this.#text, from: this.#caretBefore, to: caret }, typedAt);
    this.#on.changed(this.#text);
  }

  /** For the placeholder, which is also hidden during composition. */
  #markEmpty(): void {
    this.#editor.toggleAttribute('data-empty', serializeEditorText(this.#editor) === '');
  }

  #step(step: -1 | 1): void {
    const next = this.#editor.isContentEditable && this.#history.move(step);
    if (next) this.#edit(next.text, next.caret);
  }

  readonly #focused = () => {
    const caret = this.#restingCaret;
    this.#restingCaret = undefined;
    if (caret !== undefined) placeCaretAtTextOffset(this.#editor, caret);
  };

  readonly #keyDown = (event: KeyboardEvent) => {
    if (event.isComposing || event.altKey) return;
    this.#passLanding(event);
    if (!event.ctrlKey && !event.metaKey) return;
    const key = event.key.toLowerCase();
    if (key !== 'z' && key !== 'y') return;
    event.preventDefault();
    this.#step(key === 'y' || event.shiftKey ? 1 : -1);
  };

  /** Skips the landing, so every key press visibly moves the caret. */
  #passLanding({ key, shiftKey }: KeyboardEvent): void {
    const step = { ArrowLeft: -1, Backspace: -1, ArrowRight: 1, Delete: 1 }[key] as -1 | 1 | undefined;
    const selection = getSelection();
    const extend = shiftKey && key.startsWith('Arrow');
    if (step && selection && (extend || selection.isCollapsed)) passLanding(selection, step, extend);
  }

  readonly #beforeInput = (event: InputEvent) => {
    if (this.#composing) return;
    this.#caretBefore = this.caret();
    const own = {
      insertParagraph: () => this.#replaceSelection('\n', event.timeStamp),
      insertLineBreak: () => this.#replaceSelection('\n', event.timeStamp),
      historyUndo: () => this.#step(-1),
      historyRedo: () => this.#step(1),
    }[event.inputType];
    if (!own) return;
    event.preventDefault();
    own();
  };

  readonly #input = (event: Event) => {
    if (this.#composing) this.#markEmpty();
    else this.#read(event.timeStamp);
  };

  readonly #compositionStart = () => {
    this.#caretBefore = this.caret();
    this.#composing = true;
  };

  readonly #compositionEnd = (event: CompositionEvent) => {
    this.#composing = false;
    const before = this.#references;
    const [text, references] = this.#withheld ?? [this.#text, before];
    this.#withheld = undefined;
    const written = serializeEditorText(this.#editor);
    const isUnchanged = written === this.#text;
    // Taken back: what was selected is gone, and behind a chip, Chromium has lost the caret.
    if (event.data === '')
      placeCaretAtTextOffset(this.#editor, this.#caretBefore + written.length - this.#text.length);
    this.#caretBefore = caretAfterRenaming(this.#text, text, this.#caretBefore, before, references);
    this.#text = written;
    // What was written goes on naming the same pictures.
    this.show(isUnchanged ? text : renumberReferenceTokens(written, before, references), references);
    this.#read(event.timeStamp, text);
  };

  readonly #copy = (event: ClipboardEvent) => {
    const [start, end] = this.#selection();
    if (start === end) return;
    event.preventDefault();
    event.clipboardData?.setData('text/plain', this.#text.slice(start, end));
    if (event.type === 'cut') this.#replaceSelection('');
  };

  readonly #paste = (event: ClipboardEvent) => {
    // A pasted picture is added to the reference pictures.
    if (event.clipboardData?.files.length && !isTextForField(event)) return;
    const text = event.clipboardData?.getData('text/plain').replace(/\r\n?/g, '\n');
    event.preventDefault();
    if (text) this.#replaceSelection(limitPromptText(text));
  };

  /** The browser would drop the text without its pictures. */
  readonly #dragStart = (event: DragEvent) => {
    if (this.#editor.querySelector('[data-selected]')) event.preventDefault();
  };

  readonly #press = (event: MouseEvent) => {
    // Clicking the cross doesn't move the caret.
    if (crossAt(event)) event.preventDefault();
  };

  readonly #click = (event: MouseEvent) => {
    const chip = crossAt(event)?.closest<HTMLElement>('[data-token]');
    if (!chip || !this.#editor.isContentEditable) return;
    const range = document.createRange();
    range.selectNode(chip);
    const [start, end] = this.#offsetsOf(range);
    this.#caretBefore = end;
    this.#draw(normalizePromptText(this.#text.slice(0, start) + this.#text.slice(end)));
    this.#report(start, 0);
  };

  readonly #selectionChanged = () => {
    const selection = getSelection();
    const range = rangeWithin(this.#editor);
    for (const chip of this.#editor.querySelectorAll('[data-token]')) {
      chip.toggleAttribute('data-selected', range?.collapsed === false && selection?.containsNode(chip));
    }
    if (range && this.#trigger && range.compareBoundaryPoints(Range.END_TO_END, this.#trigger) !== 0)
      this.forgetMention();
  };
}
