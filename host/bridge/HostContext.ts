import type { Channel } from '../../contracts/bridge/channel';
import type { CallSender, Desktop, DesktopWindow, Page } from '../../desktop/Desktop';
import type { Cloud } from '../cloud/openCloud';

type Answer<Reply> = Reply | Promise<Reply>;

/**
 * Registers the handler of a channel, typed by the channel. A handler that throws rejects the page's call with its
 * message.
 */
export type Handle = <Args extends unknown[], Reply>(
  channel: Channel<(...args: Args) => Reply>,
  handler: NoInfer<(...args: Args) => Answer<Reply>>,
) => void;

/** Like `Handle`, for handlers that need the sender. */
export type HandleFrom = <Args extends unknown[], Reply>(
  channel: Channel<(...args: Args) => Reply>,
  handler: NoInfer<(sender: CallSender, ...args: Args) => Answer<Reply>>,
) => void;

/** What every subject of the host is given to register its channels. */
export interface HostContext {
  readonly desktop: Desktop;
  readonly cloud: Cloud;
  readonly handle: Handle;
  readonly handleFrom: HandleFrom;
  /** The user-data folder; it exists before any subject starts. */
  readonly userData: string;
  readonly packaged: boolean;
  /**
   * Whether the call comes from the main window's own document, not from a frame or another window. Check again after
   * every await.
   */
  isTrusted(sender: CallSender): boolean;
  /** The page itself, for events that only the main window's own document may receive. */
  isTrustedPage(page: Page): boolean;
  /** Called when the main window's document may have changed; release what is held for it, such as a login. */
  onDocumentChanged(listener: (page: Page) => void): void;
  /** The main window, as the default owner of dialogs. */
  mainWindow(): DesktopWindow | null;
}
