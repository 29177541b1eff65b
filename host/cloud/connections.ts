import type { lookup as systemLookup } from 'node:dns';
import { isIP } from 'node:net';
import { Agent, buildConnector, type Dispatcher, EnvHttpProxyAgent } from 'undici';
import type { DevelopmentService } from './developmentService';
import { PublicAssetError } from './PublicAssetError';
import { isPrivateOrLocalIp, lookUpPublic } from './publicAddresses';

export interface Connections {
  /** To any address, by way of the proxy that `HTTPS_PROXY` names. */
  readonly anywhere: Dispatcher;
  /** To public addresses and the service only: for downloads from untrusted addresses. */
  readonly publicOnly: Dispatcher;
}

// A generation can take many minutes, so connections have no timeout; callers set their own.
const noTimeouts = { headersTimeout: 0, bodyTimeout: 0 };

const socket = {
  timeout: 30_000,
  // Per address of a name. The default of 250 ms is too short for an overseas service.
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
    anywhere:
      (!service && throughProxy()) || new Agent({ ...noTimeouts, connect: withService(service, connect) }),
    publicOnly: new Agent({ ...noTimeouts, connect: withService(service, connectPublic) }),
  };
}

/** Null when `HTTPS_PROXY` isn't set, or names nothing that can be used. */
function throughProxy(): Dispatcher | null {
  const { https_proxy, HTTPS_PROXY } = process.env;
  const given = (https_proxy || HTTPS_PROXY || '').trim();
  if (!given) return null;
  // Many write it without its scheme.
  const httpsProxy = given.includes('://') ? given : `http://${given}`;
  try {
    // Otherwise `HTTP_PROXY` would be read too.
    return new EnvHttpProxyAgent({ ...noTimeouts, httpsProxy, httpProxy: '', connect: socket });
  } catch (error) {
    console.error(`HTTPS_PROXY is ignored. ${error}`);
    return null;
  }
}

/** Routes the practice service's name to its local port, and trusts its certificate for that name only. */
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
