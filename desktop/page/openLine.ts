import type { PageEars, PageMessage, PageSetup } from '../calls/messages';

export interface Line {
  tell(message: PageMessage): void;
  /** Gives the shell its way to answer. */
  listen(ears: PageEars): void;
}

/** Takes the shell's line out of the page's sight, before any script of the page runs. */
export function openLine({ line }: PageSetup): Line {
  const globals = globalThis as unknown as Record<string, unknown>;
  const speak = globals[line] as (message: string) => void;
  delete globals[line];
  const { stringify } = JSON;
  return {
    tell: (message) => speak(stringify(message)),
    listen: (ears) => Object.defineProperty(globals, line, { value: ears }),
  };
}
