import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import type { Desktop, DesktopWindow, WindowOptions } from '../../desktop/Desktop';
import type { DesktopOptions } from '../../desktop/startDesktop';
import { pageScriptPlugin } from '../../scripts/pageScriptPlugin.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';

/** What a function that runs in the host is given; `kept` lasts from one to the next. */
export interface ShellProgram {
  desktop: Desktop;
  window: DesktopWindow;
  kept: Record<string, unknown>;
}

interface Options {
  shell?: Partial<DesktopOptions>;
  window?: Partial<WindowOptions>;
  /** Folders of an earlier start. */
  userData?: string;
  environment?: Record<string, string>;
  /** Pages may load no private address that ends like this. */
  refuses?: string;
}

/** Where the pages of the tests live. */
export const origin = 'http://shell.localhost/';

/** A small host of its own process, with its browser, as the tests of the shell need it. */
export class TestShell {
  readonly host: ChildProcess;
  readonly userData: string;
  readonly page: Page;
  readonly browser: Browser;
  readonly #answers: Map<number, { resolve(value: unknown): void; reject(error: Error): void }>;

  constructor(host: ChildProcess, userData: string, browser: Browser, page: Page) {
    this.host = host;
    this.userData = userData;
    this.browser = browser;
    this.page = page;
    this.#answers = new Map();
    host.on('message', ({ id, value, error }: { id: number; value?: unknown; error?: string }) => {
      const answer = this.#answers.get(id);
      if (error === undefined) answer?.resolve(value);
      else answer?.reject(new Error(error));
    });
  }

  /** Runs a function in the host. It sees nothing but what it is given. */
  run<Value, Args extends unknown[]>(
    code: (program: ShellProgram, ...args: Args) => Value,
    ...args: Args
  ): Promise<Awaited<Value>> {
    const id = this.#answers.size + 1;
    return new Promise((resolve, reject) => {
      this.#answers.set(id, { resolve: resolve as (value: unknown) => void, reject });
      this.host.send({ id, code: code.toString(), args });
    });
  }

  /** As if the power went: host and browser end at once, without a word to each other. */
  async kill(): Promise<void> {
    if (this.host.exitCode === null && this.host.signalCode === null && this.host.pid) {
      const ended = once(this.host, 'exit');
      process.kill(-this.host.pid, 'SIGKILL');
      await ended;
    }
    await this.browser.close().catch(() => {});
  }

  /** Ends everything and removes what it wrote. */
  async close(): Promise<void> {
    await this.kill();
    rmSync(this.userData, { recursive: true, force: true, maxRetries: 5 });
  }
}

let built: Promise<string> | undefined;

/** Lies in the project's folder, since the program finds its packages from there. */
function buildProgram(): Promise<string> {
  built ??= (async () => {
    // With the other programs of the tests, which are removed after the last one.
    const folder = process.env.ORVX_TEST_DIST ?? join(projectRoot, '.cache');
    const outDir = join(folder, `shell-${process.pid}`);
    process.once('exit', () => rmSync(outDir, { recursive: true, force: true }));
    await build({
      root: projectRoot,
      configFile: false,
      logLevel: 'warn',
      plugins: [pageScriptPlugin()],
      build: { ssr: join(import.meta.dirname, 'program.ts'), outDir, target: 'node20', minify: false },
    });
    return join(outDir, 'program.js');
  })();
  return built;
}

export async function launchShell({
  shell,
  window,
  userData,
  environment,
  refuses,
}: Options = {}): Promise<TestShell> {
  const program = await buildProgram();
  const folder = userData ?? mkdtempSync(join(tmpdir(), 'shell-'));
  const portFile = join(folder, 'browser/DevToolsActivePort');
  rmSync(portFile, { force: true });
  const size = { width: 700, height: 500 };
  const options: DesktopOptions = {
    name: 'Shelltest',
    userData: folder,
    origin,
    pages: { folder: join(import.meta.dirname, 'pages') },
    storedKeys: ['kept.'],
    size,
    debuggingPort: 0,
    object: {
      name: 'shell',
      values: { label: '开发版' },
      calls: {
        echo: { name: 'echo' },
        who: { name: 'who' },
        group: { size: { name: 'size' }, path: { name: 'path' } },
      },
      events: { onNews: { name: 'news' } },
      pathCalls: ['path'],
    },
    ...shell,
  };
  const windowOptions: WindowOptions = {
    ...{ title: '测试 Title', ...size, minWidth: 400, minHeight: 300, frameless: true },
    ...window,
  };
  const host = fork(program, {
    // A group of its own, so that it can be killed with all that it started.
    detached: true,
    env: {
      ...process.env,
      ...environment,
      SHELL_PROGRAM: JSON.stringify({ options, window: windowOptions, refuses }),
    },
  });
  const ended = once(host, 'exit').then(() => {
    throw new Error('The program ended before its window was there');
  });
  await Promise.race([once(host, 'message'), ended]);
  ended.catch(() => {});
  const [port] = readFileSync(portFile, 'utf8').split('\n');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error('The browser shows no page');
  return new TestShell(host, folder, browser, page);
}
