import type { PageListeners, PageMessage, PageSetup } from '../calls/messages';

export interface Line {
  tell(message: PageMessage): void;
  /** Gives the shell its way to answer. */
  listen(ears: PageListeners): void;
}

/** The browser takes several short messages sooner than a long one, and the page stands still meanwhile. */
const PIECE_LENGTH = 10_000;

/** Takes the shell's line out of the page's sight, before any script of the page runs. */
export function openHostChannel({ line }: PageSetup): Line {
  const globals = globalThis as unknown as Record<string, unknown>;
  const speak = globals[line] as (message: string) => void;
  delete globals[line];
  const { stringify } = JSON;
  return {
    tell(message) {
      let rest = stringify(message);
      while (rest.length > PIECE_LENGTH) {
        // A character of two halves is not cut in two.
        const end = /[\uD800-\uDBFF]/.test(rest.charAt(PIECE_LENGTH - 1)) ? PIECE_LENGTH - 1 : PIECE_LENGTH;
        speak(`+${rest.slice(0, end)}`);
        rest = rest.slice(end);
      }
      speak(`.${rest}`);
    },
    listen: (ears) => Object.defineProperty(globals, line, { value: ears }),
  };
}
