import type { Channel } from '../../contracts/bridge/channel';
import type { CallSender, Desktop, DesktopWindow, Page } from '../../desktop/Desktop';
import type { Cloud } from '../cloud/openCloud';

type Answer<Reply> = Reply | Promise<Reply>;

/**
 * Ties a channel to the function that answers it. The channel decides the types, the handler follows.
 * A handler that throws rejects the page's call with its message.
 */
export type Handle = <Args extends unknown[], Reply>(
  channel: Channel<(...args: Args) => Reply>,
  handler: NoInfer<(...args: Args) => Answer<Reply>>,
) => void;

/** The same for handlers that must know who asks. */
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
  /** Where the host keeps its own files; made before any subject starts. */
  readonly userData: string;
  readonly packaged: boolean;
  /**
   * The call comes from the main window's own document, not from a frame inside it or another window. Worked
   * out afresh each time: whoever waits in between asks again before going on.
   */
  isTrusted(sender: CallSender): boolean;
  /** The page itself, for events that only the main window's own document may receive. */
  isTrustedPage(page: Page): boolean;
  /** The main window's document may have changed: what was held for it, such as a login, ends now. */
  onDocumentChanged(listener: (page: Page) => void): void;
  /** The main window, for dialogs that nobody else owns. */
  mainWindow(): DesktopWindow | null;
}
