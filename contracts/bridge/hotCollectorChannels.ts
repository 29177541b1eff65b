import { channel } from './channel';
import type { BridgeHttpResult, RefusableResult } from './cloudChannels';

/** The loopback server that the browser extension talks to. */
export interface HotCollectorBridgeState {
  running: boolean;
  host: string;
  port: number;
  address: string;
  /** Why the server could not start; otherwise empty. */
  error: string;
}

/** A request in the service's form, answered from the local library. */
export interface HotCollectorLocalRequest {
  method?: string;
  path: string;
  body?: unknown;
}

export interface HotCollectorContentExport {
  format: string;
  fileName?: string;
  content?: string;
}

export interface HotCollectorDownloadExport {
  url: string;
  fileName?: string;
  headers?: Record<string, string>;
}

export interface HotCollectorExportResult {
  ok: boolean;
  canceled: boolean;
  path: string;
}

export const hotCollectorChannels = {
  hotCollectorExport:
    channel<(request: HotCollectorDownloadExport) => HotCollectorExportResult>('hot-collector-export'),
  hotCollectorExportContent: channel<(request: HotCollectorContentExport) => HotCollectorExportResult>(
    'hot-collector-export-content',
  ),
  setHotCollectorBridgeSession: channel<(session: { accessToken: string }) => RefusableResult>(
    'hot-collector-bridge-session',
  ),
  hotCollectorBridgeStatus: channel<() => HotCollectorBridgeState>('hot-collector-bridge-status'),
  hotCollectorLocalRequest: channel<(request: HotCollectorLocalRequest) => BridgeHttpResult>(
    'hot-collector-local-request',
  ),
};
