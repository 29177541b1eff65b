export interface PromptEdit {
  text: string;
  /** The caret offsets before and after the edit. */
  from: number;
  to: number;
}

/** Edits less than this far apart form one undo step. */
const PAUSE_MS = 1000;
const MAX_STEPS = 200;

/**
 * A prompt's undo history. The browser's own can't be used: it is lost when chips are drawn, and would restore
 * outdated picture labels.
 */
export class PromptHistory {
  #steps: PromptEdit[];
  #at = 0;
  #typedUntil = 0;

  constructor(text: string) {
    this.#steps = [{ text, from: 0, to: text.length }];
  }

  get text(): string {
    return this.#steps[this.#at]?.text ?? '';
  }

  /** `typedAt` joins edits that follow each other closely; without it the edit is a step of its own. */
  record(edit: PromptEdit, typedAt = 0): void {
    if (edit.text === this.text) return;
    const previous = this.#steps[this.#at];
    const goesOn = previous && edit.from === previous.to && typedAt > 0 && typedAt < this.#typedUntil;
    const steps = this.#steps.slice(0, goesOn ? this.#at : this.#at + 1);
    steps.push(goesOn ? { ...edit, from: previous.from } : edit);
    this.#steps = steps.slice(-MAX_STEPS);
    this.#at = this.#steps.length - 1;
    this.#typedUntil = typedAt > 0 ? typedAt + PAUSE_MS : 0;
  }

  /** The text and the caret of one step back or forward; none at the end. */
  move(step: -1 | 1): { text: string; caret: number } | undefined {
    const next = this.#steps[this.#at + step];
    const undone = this.#steps[this.#at];
    if (!next || !undone) return;
    this.#at += step;
    this.#typedUntil = 0;
    return { text: next.text, caret: step < 0 ? undone.from : next.to };
  }

  /** Applies changed picture labels to the earlier texts too. */
  rewrite(change: (text: string) => string): void {
    this.#steps = this.#steps.map(({ text, from, to }, index) => ({
      text: change(text),
      from: change((this.#steps[index - 1]?.text ?? '').slice(0, from)).length,
      to: change(text.slice(0, to)).length,
    }));
  }
}
