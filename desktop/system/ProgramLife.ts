import type { RunningChromium } from '../chromium/launchChromium';
import type { DesktopProcess } from '../Desktop';

/** Longer than this nobody waits for a program that was told to end. */
const patience = 3000;

/** Ends this process and the browser together, whichever is asked first. */
export class ProgramLife implements DesktopProcess {
  private readonly browser: RunningChromium;
  private readonly steps: (() => void | Promise<void>)[] = [];
  private quitting = false;

  constructor(browser: RunningChromium) {
    this.browser = browser;
    browser.ended.then(() => this.quit());
  }

  beforeQuit(step: () => void | Promise<void>): void {
    this.steps.push(step);
  }

  quit(): void {
    if (this.quitting) return;
    this.quitting = true;
    this.end();
  }

  onActivate(): () => void {
    return () => {};
  }

  registerScheme(): void {}

  private async end(): Promise<void> {
    for (const step of this.steps) await withinPatience(step);
    await withinPatience(async () => {
      this.browser.connection.browser.tell('Browser.close');
      await this.browser.ended;
    });
    process.exit();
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
