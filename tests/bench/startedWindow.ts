import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { chromiumFlags } from '../../desktop/chromium/chromiumFlags';
import { findChromium } from '../../desktop/chromium/findChromium';
import { writePreferences } from '../../desktop/chromium/writePreferences';
import { windowLayouts } from '../../host/start/window/windowLayouts';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { memoryOf, processTree, untilQuiet } from './processes';

export interface Start {
  program: string;
  args: string[];
  environment: NodeJS.ProcessEnv;
  /** Where the browser writes its debugging port. */
  profile: string;
}

const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));

/** Runs before the browser starts. A page from here is painted sooner than one in a `data:` address. */
const dotServer = createServer((_, response) =>
  response.writeHead(200, { 'content-type': 'text/html' }).end('.'),
);
await once(dotServer.listen(0, '127.0.0.1').unref(), 'listening');

/** The browser alone, with the client's own flags and settings. Its page is one dot. */
export const bareBrowser = (): Start => {
  const profile = join(folder, 'bare');
  writePreferences(profile);
  const { size } = windowLayouts.others.auth;
  const origin = new URL('http://orvanta.localhost/');
  const { port } = dotServer.address() as AddressInfo;
  const flags = chromiumFlags({
    origin,
    port,
    profile,
    name: 'Bare',
    size,
    position: { x: 660, y: 170 },
    debuggingPort: 0,
  });
  return { program: findChromium(), args: ['--remote-debugging-pipe', ...flags], profile, environment: {} };
};

/** The client as it was built, on the sign-in screen. */
export const client = (environment: Record<string, string> = {}): Start => ({
  program: process.execPath,
  args: [join(projectRoot, 'dist/host/main.js'), '--remote-debugging-port=0'],
  profile: join(folder, 'Orvanta-qa/browser'),
  environment: {
    // Users have no extra certificates, which Node.js would read before it runs anything.
    NODE_EXTRA_CA_CERTS: undefined,
    ORVX_QA_ISOLATED: '1',
    ...environment,
  },
});

/** A program that was started, with the one page that it shows. */
export class StartedWindow {
  readonly page: Page;
  private readonly process: ChildProcess;
  private readonly browser: Browser;
  private readonly started: number;

  private constructor(process: ChildProcess, started: number, browser: Browser, page: Page) {
    this.process = process;
    this.started = started;
    this.browser = browser;
    this.page = page;
  }

  static async open({ program, args, environment, profile }: Start): Promise<StartedWindow> {
    const portFile = join(profile, 'DevToolsActivePort');
    rmSync(portFile, { force: true });
    const started = performance.timeOrigin + performance.now();
    const process_ = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, HOME: folder, XDG_CONFIG_HOME: folder, ...environment },
    });
    const port = await portIn(portFile);
    // Who listens in while a page loads slows it down, and most of all one with scripts.
    await wait(500);
    await untilQuiet(process_.pid ?? 0);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error('The program shows no page');
    return new StartedWindow(process_, started, browser, page);
  }

  /** From the start of the program to the first content on the screen, in milliseconds. */
  async timeToPaint(): Promise<number> {
    const painted = await this.page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          new PerformanceObserver((list) => {
            const [paint] = list.getEntriesByName('first-contentful-paint');
            if (paint) resolve(performance.timeOrigin + paint.startTime);
          }).observe({ type: 'paint', buffered: true });
        }),
    );
    return painted - this.started;
  }

  /** What all its processes hold, shared memory counted once, in megabytes. */
  async memory(): Promise<number> {
    // Whatever runs only at the start has ended by then.
    await wait(3000);
    return memoryOf(processTree(this.process.pid ?? 0));
  }

  async close(): Promise<void> {
    const ended = once(this.process, 'exit');
    const session = await this.browser.newBrowserCDPSession();
    session.send('Browser.close').catch(() => {});
    await ended;
    await this.browser.close().catch(() => {});
  }
}

async function portIn(file: string): Promise<string> {
  for (;;) {
    try {
      const [port] = readFileSync(file, 'utf8').split('\n');
      if (port) return port;
    } catch {
      // Not written yet.
    }
    await wait(5);
  }
}
