import { fetch } from 'undici';
import type { Page } from '../../desktop/Desktop';
import { type Connections, openConnections } from './connections';
import type { DevelopmentService } from './developmentService';
import { createPlatformAccountSession, type PlatformAccountSession } from './platformAccountSession';
import { type PublicHttpAssets, publicHttpAssets } from './publicHttpAsset';

/** The host's access to the service and to the public internet. */
export interface Cloud extends PublicHttpAssets {
  /** The service's address without a slash at the end; empty when none is set. */
  readonly cloudApiBaseUrl: string;
  /** The domain of the service's object storage; empty when none is set. */
  readonly storageDomain: string;
  /** The host name of a development start's own service, which also stands in for the object storage. */
  readonly developmentHost: string | null;
  /** For calls that `fetch` doesn't suit. */
  readonly connections: Connections;
  /** Has no timeout: pass a signal. */
  readonly fetch: typeof fetch;
  /** The login of the main window, for operations that act with it. */
  readonly platformAccounts: PlatformAccountSession;
}

export interface CloudSettings {
  cloudApiBaseUrl: string;
  storageDomain?: string;
  developmentService: DevelopmentService | null;
  isTrustedPage(page: Page): boolean;
}

export function openCloud(settings: CloudSettings): Cloud {
  const { cloudApiBaseUrl, storageDomain = '', developmentService, isTrustedPage } = settings;
  const connections = openConnections(developmentService, undefined, cloudApiBaseUrl);
  const hostFetch: typeof fetch = (address, init) =>
    fetch(address, { dispatcher: connections.anywhere, ...init });
  return {
    cloudApiBaseUrl,
    storageDomain,
    developmentHost: developmentService?.name ?? null,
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
