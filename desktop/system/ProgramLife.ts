import type { RunningChromium } from '../chromium/launchChromium';
import type { DesktopProcess } from '../Desktop';
import { registerScheme } from './registerScheme';

/** Longer than this nobody waits for a program that was told to end. */
const patience = 3000;

interface Surroundings {
  name: string;
  browser: RunningChromium;
  /** Runs once the browser has ended by itself, with everything written. */
  browserEnded(): void;
}

/** Ends this process and the browser together, whichever is asked first. */
export class ProgramLife implements DesktopProcess {
  private readonly at: Surroundings;
  private readonly steps: (() => void | Promise<void>)[] = [];
  private quitting = false;

  constructor(surroundings: Surroundings) {
    this.at = surroundings;
    // The browser ends with its last window.
    surroundings.browser.ended.then(() => this.quit());
  }

  beforeQuit(step: () => void | Promise<void>): void {
    this.steps.push(step);
  }

  quit(): void {
    if (this.quitting) return;
    this.quitting = true;
    this.end();
  }

  /** Only macOS has such a notice, for programs that run on without a window; this one ends with its last. */
  onActivate(): () => void {
    return () => {};
  }

  registerScheme(scheme: string, command?: { program: string; args: string[] }): void {
    // A launcher script that started this process names itself, so that links start the same way.
    const script = process.env.DESKTOP_LAUNCHER ?? process.argv[1];
    const [program, args] = [process.execPath, script ? [script] : []];
    registerScheme(this.at.name, scheme, command ?? { program, args }).catch((error) => {
      console.error(`Links of ${scheme} could not be registered:`, error);
    });
  }

  private async end(): Promise<void> {
    const { browser, browserEnded } = this.at;
    for (const step of this.steps) await withinPatience(step);
    let failure = '';
    await withinPatience(async () => {
      browser.connection.browser.tell('Browser.close');
      failure = await browser.ended;
      if (!failure) browserEnded();
    });
    if (failure) console.error(failure);
    process.exit(failure ? 1 : 0);
  }
}

/** A step that fails or hangs keeps nothing else from ending. */
async function withinPatience(step: () => void | Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, patience);
  });
  const done = (async () => step())().catch((error) => console.error('While quitting:', error));
  await Promise.race([done, timeout]);
  clearTimeout(timer);
}
