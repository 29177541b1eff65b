import type { PageListeners, PageMessage, PageSetup } from '../calls/messages';

export interface Line {
  tell(message: PageMessage): void;
  /** Registers the listeners through which the shell replies. */
  listen(listeners: PageListeners): void;
}

/** Several short messages are faster than one long one, and sending blocks the page. */
const PIECE_LENGTH = 10_000;

/** Hides the shell's channel from the page, before any page script runs. */
export function openHostChannel({ line }: PageSetup): Line {
  const globals = globalThis as unknown as Record<string, unknown>;
  const speak = globals[line] as (message: string) => void;
  delete globals[line];
  const { stringify } = JSON;
  return {
    tell(message) {
      let rest = stringify(message);
      while (rest.length > PIECE_LENGTH) {
        // Don't split a surrogate pair.
        const end = /[\uD800-\uDBFF]/.test(rest.charAt(PIECE_LENGTH - 1)) ? PIECE_LENGTH - 1 : PIECE_LENGTH;
        speak(`+${rest.slice(0, end)}`);
        rest = rest.slice(end);
      }
      speak(`.${rest}`);
    },
    listen: (listeners) => Object.defineProperty(globals, line, { value: listeners }),
  };
}
