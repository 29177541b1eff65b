import type { BridgeEvent } from '../../contracts/bridge/channel';
import type { Page } from '../../desktop/Desktop';

/** Pushes an event to a page. Does nothing when the page is gone. */
export function sendEvent<Payload>(page: Page, event: BridgeEvent<Payload>, payload: NoInfer<Payload>): void {
  page.send(event.name, payload);
}
