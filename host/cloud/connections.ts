import type { lookup as systemLookup } from 'node:dns';
import { isIP } from 'node:net';
import { Agent, buildConnector, type Dispatcher } from 'undici';
import type { DevelopmentService } from './developmentService';
import { PublicAssetError } from './PublicAssetError';
import { isPrivateOrLocalIp, lookUpPublic } from './publicAddresses';

export interface Connections {
  /** To wherever a page or the host asks. */
  readonly anywhere: Dispatcher;
  /** To public addresses and the service only: for files whose address somebody else chose. */
  readonly publicOnly: Dispatcher;
}

// A paid picture can take many minutes, so no connection gives up by itself: callers bring their own limit.
const patience = { headersTimeout: 0, bodyTimeout: 0 };

const socket = {
  timeout: 30_000,
  // For each of a name's addresses. The usual quarter of a second is too short for a service across an ocean.
  autoSelectFamilyAttemptTimeout: 3_000,
};

export function openConnections(
  service: DevelopmentService | null,
  lookup?: typeof systemLookup,
  serviceUrl = '',
): Connections {
  const connect = buildConnector(socket);
  const connectByTestedName = buildConnector({ ...socket, lookup: lookUpPublic(lookup) });
  // The configured service may be on the user's own network.
  const serviceOrigin = URL.canParse(serviceUrl) ? new URL(serviceUrl).origin : '';
  const connectPublic: buildConnector.connector = (target, callback) => {
    const { protocol, hostname, port } = target;
    const host = isIP(hostname) === 6 ? `[${hostname}]` : hostname;
    if (`${protocol}//${host}${port ? `:${port}` : ''}` === serviceOrigin) return connect(target, callback);
    // A host that is an address already is never looked up.
    if (isIP(target.hostname) && isPrivateOrLocalIp(target.hostname)) {
      return callback(new PublicAssetError('address_not_public'), null);
    }
    connectByTestedName(target, callback);
  };
  return {
    anywhere: new Agent({ ...patience, connect: withService(service, connect) }),
    publicOnly: new Agent({ ...patience, connect: withService(service, connectPublic) }),
  };
}

/** Reaches a development start's own service where it listens, and trusts its certificate for it alone. */
function withService(
  service: DevelopmentService | null,
  connect: buildConnector.connector,
): buildConnector.connector {
  if (!service) return connect;
  const connectService = buildConnector({ ...socket, ca: service.certificate });
  return (target, callback) => {
    const isService =
      target.protocol === 'https:' &&
      target.hostname === service.name &&
      (target.port === '' || target.port === '443');
    if (!isService) return connect(target, callback);
    const here = { hostname: '127.0.0.1', port: String(service.port), servername: service.name };
    connectService({ ...target, ...here }, callback);
  };
}
