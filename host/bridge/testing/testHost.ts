import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Channel } from '../../../contracts/bridge/channel';
import type { CallSender, Page } from '../../../desktop/Desktop';
import { type CloudSettings, openCloud } from '../../cloud/openCloud';
import type { HostContext } from '../HostContext';
import { type TestDesktop, testDesktop } from './testDesktop';

/** A host without a window system, for unit tests: a call goes straight to the function that answers it. */
export interface TestHost extends HostContext {
  readonly desktop: TestDesktop;
  /** Calls as the main window's own document does. */
  call<Args extends unknown[], Reply>(
    channel: Channel<(...args: Args) => Reply>,
    ...args: NoInfer<Args>
  ): Promise<Reply>;
  /** Calls as a frame inside the page does, which is never trusted. */
  callFromFrame<Args extends unknown[], Reply>(
    channel: Channel<(...args: Args) => Reply>,
    ...args: NoInfer<Args>
  ): Promise<Reply>;
  /** The main window shows another document from now on, or its own again. */
  navigate(to: 'elsewhere' | 'start'): void;
}

/** Without further options no service address is set. */
type TestOptions = { packaged?: boolean } & Partial<
  Pick<CloudSettings, 'cloudApiBaseUrl' | 'developmentService'>
>;

export function testHost(options: TestOptions = {}): TestHost {
  const folder = temporaryFolder();
  const desktop = testDesktop(folder);
  const window = desktop.mainWindow;
  const listeners: ((page: Page) => void)[] = [];
  let atStart = true;

  const isTrustedPage = (page: Page) => atStart && page === window.page && !page.destroyed;
  const callFrom = async (sender: CallSender, name: string, args: unknown[]) => {
    const handler = desktop.handlers.get(name);
    if (!handler) throw new Error(`Nobody registered the channel ${name}`);
    return (await handler(sender, ...args)) as never;
  };
  const topFrame = { address: 'http://orvanta.localhost/' };
  window.page.topFrame = topFrame;

  return {
    desktop,
    cloud: openCloud({ cloudApiBaseUrl: '', developmentService: null, ...options, isTrustedPage }),
    userData: join(folder, 'userData'),
    packaged: options.packaged ?? false,
    mainWindow: () => (window.closed ? null : window),
    handle: (channel, handler) =>
      desktop.calls.handle(channel.name, (_sender, ...args) => handler(...(args as never))),
    handleFrom: (channel, handler) =>
      desktop.calls.handle(channel.name, (sender, ...args) => handler(sender, ...(args as never))),
    isTrusted: (sender) => isTrustedPage(sender.page) && sender.frame === sender.page.topFrame,
    isTrustedPage,
    onDocumentChanged: (listener) => listeners.push(listener),
    call: (channel, ...args) => callFrom({ page: window.page, frame: topFrame, window }, channel.name, args),
    callFromFrame: (channel, ...args) =>
      callFrom({ page: window.page, frame: { address: topFrame.address }, window }, channel.name, args),
    navigate: (to) => {
      atStart = to === 'start';
      for (const listener of listeners) listener(window.page);
    },
  };
}

const folders: string[] = [];

/** A folder of its own for each host, gone when the test process ends. */
function temporaryFolder(): string {
  if (folders.length === 0) {
    process.once('exit', () => {
      for (const folder of folders) rmSync(folder, { recursive: true, force: true });
    });
    // The test runner ends its processes by a signal, after which nothing else would run.
    process.once('SIGTERM', () => process.exit());
  }
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-test-'));
  folders.push(folder);
  mkdirSync(join(folder, 'userData'));
  return folder;
}
