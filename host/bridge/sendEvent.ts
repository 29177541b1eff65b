import type { BridgeEvent } from '../../contracts/bridge/channel';
import type { Page } from '../../desktop/Desktop';

/** Tells a page something of the host's own accord. A page that is gone gets nothing. */
export function sendEvent<Payload>(page: Page, event: BridgeEvent<Payload>, payload: NoInfer<Payload>): void {
  page.send(event.name, payload);
}
