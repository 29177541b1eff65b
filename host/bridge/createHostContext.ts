/*
 * Builds the object through which the host's subjects register their handlers and ask whether a
 * caller is trusted. Names registered through it are remembered, and `answerOtherChannels` gives
 * the remaining channels a handler that throws. Call that last: a subject registering afterwards
 * would add a second handler for its channel.
 */
import { channelNames } from '../../contracts/bridge/channel';
import { channels } from '../../contracts/bridge/channels';
import type { Desktop, DesktopWindow } from '../../desktop/Desktop';
import type { Cloud } from '../cloud/openCloud';
import type { HostContext } from './HostContext';
import type { TrustedSender } from './trustedSender';

interface Parts {
  desktop: Desktop;
  cloud: Cloud;
  trusted: TrustedSender;
  userData: string;
  packaged: boolean;
  mainWindow: () => DesktopWindow | null;
}

/** Creates the context of the host's subjects. `answerOtherChannels` rejects calls to channels without a handler. */
export function createHostContext(parts: Parts): HostContext & { answerOtherChannels(): void } {
  const { desktop, trusted } = parts;
  const taken = new Set<string>();
  // Records the name while passing it on, so a channel can't be registered through this context
  // without being marked as taken.
  const take = (name: string) => {
    taken.add(name);
    return name;
  };

  return {
    desktop,
    cloud: parts.cloud,
    userData: parts.userData,
    packaged: parts.packaged,
    mainWindow: parts.mainWindow,
    // Arguments from the page are unchecked; handlers validate them.
    handle: (channel, handler) =>
      desktop.calls.handle(take(channel.name), (_sender, ...args) => handler(...(args as never))),
    handleFrom: (channel, handler) =>
      desktop.calls.handle(take(channel.name), (sender, ...args) => handler(sender, ...(args as never))),
    // Judges the calling frame as well as its page, whereas `isTrustedPage` has only a page to go
    // by.
    isTrusted: (sender) => trusted.isTrustedPlatformMainEvent(sender),
    isTrustedPage: (page) => trusted.isTrustedPlatformMainSender(page),
    onDocumentChanged: (listener) => trusted.onDocumentChanged(listener),
    answerOtherChannels() {
      for (const name of channelNames(channels)) {
        if (taken.has(name)) continue;
        desktop.calls.handle(name, () => {
          throw new Error('此功能尚未开放，敬请期待');
        });
      }
    },
  };
}
