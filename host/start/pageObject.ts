import { bridgeEvents, channels } from '../../contracts/bridge/channels';
import type { BridgeValues } from '../../contracts/bridge/PageBridge';
import type { PageObject } from '../../desktop/calls/messages';

/** The object `orvanta`, as the shell publishes it in every page before its first script runs. */
export function pageObject(values: Omit<BridgeValues, 'systemFrame'>): PageObject {
  return {
    name: 'orvanta',
    values,
    frameValue: 'systemFrame' satisfies keyof BridgeValues,
    calls: channels,
    events: bridgeEvents,
    pathCalls: [channels.probeVideoToolFile.name],
  };
}
