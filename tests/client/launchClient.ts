import { type ChildProcess, execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { type PracticeService, startPracticeService } from '../../scripts/practiceService.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { spawnBound } from '../../scripts/spawnBound.mjs';
import { TestUser } from './TestUser';

/** The built programs. Tests run a copy, see `prepareClients.ts`. */
export const dist = process.env.ORVX_TEST_DIST ?? join(projectRoot, 'dist');

export interface LaunchOptions {
  /** Settings beside those that give the client its own folders and service. */
  environment?: Record<string, string>;
  /** More of the first start's command line, such as the link that it came by. */
  commandLine?: string[];
  /** Options of the client's own practice service, such as `--slow`. */
  serviceOptions?: string[];
  /** Another client's service in place of an own one; it goes on when this client is closed. */
  service?: PracticeService;
  /** The page pauses between queries as long as a user's does. For tests of what may happen in the pauses. */
  patient?: boolean;
}

/** The built client in its real window, with folders and a practice service of its own. */
export class TestClient {
  readonly service: PracticeService;
  /** Everything that the client may write: its home, its settings, its service's files. */
  readonly root: string;
  readonly home: string;
  readonly userData: string;
  /** Answers the system's dialogs. */
  readonly user: TestUser;
  readonly #temporary: string;
  readonly #options: LaunchOptions;
  readonly #started: ChildProcess[] = [];
  #host: ChildProcess | undefined;
  #port = '';
  #browser: Browser | undefined;
  #page: Page | undefined;

  constructor(root: string, service: PracticeService, options: LaunchOptions) {
    this.root = root;
    this.home = join(root, 'home');
    this.userData = join(root, 'config/Orvanta-qa');
    this.service = service;
    this.user = new TestUser(root);
    this.#options = options;
    this.#temporary = join(root, 'temporary');
    mkdirSync(this.#temporary);
    for (const folder of ['Pictures', 'Documents', 'Downloads']) {
      mkdirSync(join(this.home, folder), { recursive: true });
    }
  }

  /** The main window's page, for as long as the client runs. */
  get page(): Page {
    if (!this.#page) throw new Error('The client does not run.');
    return this.#page;
  }

  /** The host process. Its group holds the browser too. */
  get pid(): number {
    if (!this.#host?.pid) throw new Error('The client does not run.');
    return this.#host.pid;
  }

  /** Changes the service's state through the address that the client never calls. */
  async control(method: string, path: string, body?: unknown): Promise<unknown> {
    const reply = await fetch(this.service.controlOrigin + path, {
      method,
      headers: { 'content-type': 'application/json' },
      body: body === undefined ? null : JSON.stringify(body),
    });
    const text = await reply.text();
    if (!reply.ok) throw new Error(`${method} ${path}: ${reply.status} ${text}`);
    return text ? JSON.parse(text) : undefined;
  }

  /** Another start on the same folders, with the command that runs the program. */
  spawnHost(
    commandLine: string[] = [],
    program = [process.execPath, join(dist, 'host/main.js')],
  ): ChildProcess {
    const [command = '', ...argv] = [...program, '--remote-debugging-port=0', ...commandLine];
    const host = spawnBound(command, argv, {
      // A group of its own, so that it can be killed with all that it started.
      detached: true,
      // A development start keeps its cache in the folder that it was started in.
      cwd: this.root,
      stdio: ['ignore', 'inherit', 'inherit'],
      env: {
        ...process.env,
        PATH: `${this.user.programs}:${process.env.PATH}`,
        HOME: this.home,
        XDG_CONFIG_HOME: join(this.root, 'config'),
        XDG_DATA_HOME: join(this.root, 'data'),
        XDG_CACHE_HOME: join(this.root, 'cache'),
        // A browser that is killed leaves folders there.
        TMPDIR: this.#temporary,
        ...{ ORVX_API_BASE_URL: '', ORVX_DEV_SERVER_URL: '', ORVX_DEV_PROFILE: '', ORVX_QA_ISOLATED: '1' },
        ...this.service.environment,
        ...this.#options.environment,
      },
    });
    this.#started.push(host);
    return host;
  }

  async start(commandLine: string[] = []): Promise<void> {
    const portFile = join(this.userData, 'browser/DevToolsActivePort');
    rmSync(portFile, { force: true });
    const host = this.spawnHost(commandLine);
    this.#host = host;
    this.#port = await firstLineOf(portFile, host);
    await this.#connect();
  }

  /** Ends a part of the client without a word. The host brings back a page, and ends after its browser. */
  async killPart(part: 'page' | 'browser'): Promise<void> {
    const host = this.#host;
    const mark = part === 'page' ? '--type=renderer' : '--remote-debugging-pipe';
    const processes = execFileSync('ps', ['-eo', 'pgid=,pid=,args='], { encoding: 'utf8' }).split('\n');
    for (const line of processes) {
      const [group, pid] = line.trim().split(/\s+/).map(Number);
      const isType = part === 'browser' && line.includes('--type=');
      if (group === this.pid && pid && line.includes(mark) && !isType) process.kill(pid, 'SIGKILL');
    }
    if (part === 'browser' && host && !hasEnded(host)) await once(host, 'exit');
    await this.#forget();
    if (part === 'page') await this.#connect();
  }

  /** As if the power went: host and browser end at once, without a word to each other. */
  async kill(): Promise<void> {
    for (const host of this.#started.splice(0)) {
      const ended = hasEnded(host) ? null : once(host, 'exit');
      try {
        process.kill(-Number(host.pid), 'SIGKILL');
      } catch {
        // Everything that it started has ended too.
      }
      await ended;
    }
    await this.#forget();
  }

  /** Ends the client as its user would, and starts it again on the same folders and service. */
  async restart(): Promise<void> {
    await this.quit();
    await this.start();
  }

  async quit(): Promise<void> {
    const host = this.#host;
    if (!host || hasEnded(host)) return;
    const ended = once(host, 'exit');
    // The answer can't come any more once the window has gone.
    await this.page.evaluate(() => void orvanta.closeWindow()).catch(() => {});
    await ended;
    await this.#forget();
  }

  /** Ends everything and removes what it wrote. */
  async close(): Promise<void> {
    await this.kill();
    if (!this.#options.service) await this.service.stop();
    rmSync(this.root, { recursive: true, force: true, maxRetries: 5 });
  }

  /** A page that was killed is not there, or hears nothing, until the host has brought it back: then once more. */
  async #connect(): Promise<void> {
    for (;;) {
      this.#browser = await chromium.connectOverCDP(`http://127.0.0.1:${this.#port}`);
      const context = this.#browser.contexts()[0];
      const page = context?.pages()[0];
      // The window is there before its page has drawn anything.
      const drawn = page?.locator('#root > *').first().waitFor({ timeout: 10_000 });
      const isDrawn = await drawn?.then(() => true).catch(() => false);
      this.#page = page;
      page?.setDefaultTimeout(60_000);
      if (isDrawn) {
        if (!this.#options.patient) {
          await context?.addInitScript(shortenPauses);
          await page?.evaluate(shortenPauses);
        }
        return;
      }
      await this.#forget();
      await wait(100);
    }
  }

  async #forget(): Promise<void> {
    this.#page = undefined;
    await this.#browser?.close().catch(() => {});
  }
}

export async function launchClient(options: LaunchOptions = {}): Promise<TestClient> {
  const root = mkdtempSync(join(tmpdir(), 'orvanta-client-'));
  const service =
    options.service ??
    (await startPracticeService(['--data', join(root, 'service'), ...(options.serviceOptions ?? [])], dist));
  const client = new TestClient(root, service, options);
  try {
    await client.start(options.commandLine);
  } catch (error) {
    await client.close();
    throw error;
  }
  return client;
}

/**
 * Runs in the page. Its pauses between two queries are exactly three seconds long, and the practice service answers
 * at once.
 */
function shortenPauses(): void {
  const { setTimeout } = globalThis;
  const sooner = (step: TimerHandler, delay?: number, ...values: unknown[]) =>
    setTimeout(step, delay === 3_000 ? 300 : delay, ...values);
  globalThis.setTimeout = sooner as typeof setTimeout;
}

const hasEnded = ({ exitCode, signalCode }: ChildProcess) => exitCode !== null || signalCode !== null;

async function firstLineOf(file: string, host: ChildProcess): Promise<string> {
  for (;;) {
    try {
      const [line] = readFileSync(file, 'utf8').split('\n');
      if (line) return line;
    } catch {
      // Not written yet.
    }
    if (hasEnded(host)) throw new Error('The client ended before its window was there.');
    await wait(10);
  }
}
