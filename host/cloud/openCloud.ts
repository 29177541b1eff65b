import { fetch } from 'undici';
import type { Page } from '../../desktop/Desktop';
import { type Connections, openConnections } from './connections';
import type { DevelopmentService } from './developmentService';
import { createPlatformAccountSession, type PlatformAccountSession } from './platformAccountSession';
import { type PublicHttpAssets, publicHttpAssets } from './publicHttpAsset';

/** The host's roads to the service and to the rest of the internet. */
export interface Cloud extends PublicHttpAssets {
  /** The service's address without a slash at the end; empty when none is set. */
  readonly cloudApiBaseUrl: string;
  /** For calls that `fetch` doesn't suit. */
  readonly connections: Connections;
  /** Waits as long as it takes: bring a signal with a limit. */
  readonly fetch: typeof fetch;
  /** The login of the main window, for operations that act with it. */
  readonly platformAccounts: PlatformAccountSession;
}

export interface CloudSettings {
  cloudApiBaseUrl: string;
  developmentService: DevelopmentService | null;
  isTrustedPage(page: Page): boolean;
}

export function openCloud({ cloudApiBaseUrl, developmentService, isTrustedPage }: CloudSettings): Cloud {
  const connections = openConnections(developmentService);
  const hostFetch: typeof fetch = (address, init) =>
    fetch(address, { dispatcher: connections.anywhere, ...init });
  return {
    cloudApiBaseUrl,
    connections,
    fetch: hostFetch,
    platformAccounts: createPlatformAccountSession({
      baseUrl: cloudApiBaseUrl,
      fetchAccountMe: hostFetch,
      isTrustedSender: isTrustedPage,
    }),
    ...publicHttpAssets(connections.publicOnly),
  };
}
