export interface DraftValidation {
  valid: boolean;
  errorCodes: string[];
  /** One for each code, in the same order. */
  messages: string[];
}

/** Collects what is wrong with a draft. A code counts once and keeps its first message. */
export class DraftProblems {
  readonly #messages = new Map<string, string>();

  add(code: string, message: string): void {
    if (!this.#messages.has(code)) this.#messages.set(code, message);
  }

  get validation(): DraftValidation {
    const messages = this.#messages;
    return { valid: messages.size === 0, errorCodes: [...messages.keys()], messages: [...messages.values()] };
  }
}
