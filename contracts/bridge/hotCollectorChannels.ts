import { channel, type Later } from './channel';
import type { BridgeHttpResult, RefusableResult } from './cloudChannels';

export const hotCollectorChannels = {
  hotCollectorExport: channel<(request: Later) => Later>('hot-collector-export'),
  hotCollectorExportContent: channel<(request: Later) => Later>('hot-collector-export-content'),
  setHotCollectorBridgeSession: channel<(session: { accessToken: string }) => RefusableResult>(
    'hot-collector-bridge-session',
  ),
  hotCollectorBridgeStatus: channel<
    () => { running: boolean; host: string; port: number; address: string; error: string }
  >('hot-collector-bridge-status'),
  hotCollectorLocalRequest: channel<
    (request: { method?: string; path: string; body?: unknown }) => BridgeHttpResult
  >('hot-collector-local-request'),
};
