import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** The user at the system's own dialogs: answers them as scripted, and cancels where nothing is. */
export class TestUser {
  /** Goes to the front of the client's PATH. */
  readonly programs: string;
  #answers = 0;

  constructor(root: string) {
    this.programs = join(root, 'programs');
    mkdirSync(this.programs);
    const double = fileURLToPath(new URL('userDouble.mjs', import.meta.url));
    for (const program of ['zenity', 'xdg-open']) symlinkSync(double, join(this.programs, program));
  }

  /** Chooses these paths, or the button with this label, in the next dialog that has no answer yet. */
  willChoose(...chosen: string[]): void {
    this.#answers += 1;
    const name = `answer-${String(this.#answers).padStart(4, '0')}`;
    writeFileSync(join(this.programs, name), JSON.stringify(chosen));
  }

  /** The options of every dialog so far, as the system's program got them. */
  dialogs(): string[][] {
    return this.#calls('zenity');
  }

  /** Files and addresses that were to be opened outside the client. */
  opened(): string[] {
    return this.#calls('xdg-open').flat();
  }

  #calls(name: string): string[][] {
    try {
      const lines = readFileSync(join(this.programs, 'calls.jsonl'), 'utf8').trim().split('\n');
      const calls = lines.map((line): { program: string; options: string[] } => JSON.parse(line));
      return calls.filter(({ program }) => program === name).map(({ options }) => options);
    } catch {
      return [];
    }
  }
}
