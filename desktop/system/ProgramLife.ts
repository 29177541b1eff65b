import type { RunningChromium } from '../chromium/launchChromium';
import type { DesktopProcess } from '../Desktop';
import { registerScheme } from './registerScheme';

/** How long each shutdown step may take. */
const STEP_TIMEOUT_MS = 3000;

interface Surroundings {
  name: string;
  browser: RunningChromium;
  /** Whether the browser has asked for the first page. */
  hasOpened(): boolean;
  /** Runs after a clean exit of the browser, when its storage is on disk. */
  browserEnded(): void;
}

/** Ends this process and the browser together, whichever quits first. */
export class ProgramLife implements DesktopProcess {
  private readonly at: Surroundings;
  private readonly steps: (() => void | Promise<void>)[] = [];
  private quitting = false;

  constructor(surroundings: Surroundings) {
    this.at = surroundings;
    // The browser ends with its last window.
    surroundings.browser.ended.then((failure) => {
      // Left uncaught, for the host to report: there is no window that could show it.
      if (!this.quitting && !surroundings.hasOpened())
        throw new Error(`浏览器没有打开窗口就退出了，请更新或重新安装浏览器后再打开。\n${failure}`.trim());
      this.quit();
    });
  }

  async browserVersion(): Promise<string> {
    return (await this.at.browser.connection.browser.send('Browser.getVersion')).product;
  }

  beforeQuit(step: () => void | Promise<void>): void {
    this.steps.push(step);
  }

  quit(): void {
    if (this.quitting) return;
    this.quitting = true;
    this.end();
  }

  /** Only macOS sends this, to programs that run without a window; this program quits with its last window. */
  onActivate(): () => void {
    return () => {};
  }

  registerScheme(scheme: string): void {
    // A launcher script that started this process names itself, so that links start the same way.
    const script = process.env.DESKTOP_LAUNCHER ?? process.argv[1];
    const command = { program: process.execPath, args: script ? [script] : [] };
    registerScheme(this.at.name, scheme, command).catch((error) => {
      console.error(`Links of ${scheme} could not be registered:`, error);
    });
  }

  private async end(): Promise<void> {
    const { browser, browserEnded } = this.at;
    for (const step of this.steps) await runWithTimeout(step);
    let failure = '';
    await runWithTimeout(async () => {
      browser.connection.browser.tell('Browser.close');
      failure = await browser.ended;
      if (!failure) browserEnded();
    });
    if (failure) console.error(failure);
    process.exit(failure ? 1 : 0);
  }
}

/** A step that fails or hangs doesn't block the shutdown. */
async function runWithTimeout(step: () => void | Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, STEP_TIMEOUT_MS);
  });
  const done = (async () => step())().catch((error) => console.error('While quitting:', error));
  await Promise.race([done, timeout]);
  clearTimeout(timer);
}
