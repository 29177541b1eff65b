import { hasHttpScheme } from '../../../contracts/values/addresses';
import { API_BASE_URL } from './pageRoute';
import { type RequestOptions, requestJson } from './requestJson';

interface CallOptions extends RequestOptions {
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

interface Calls {
  get(path: string, options?: CallOptions): Promise<unknown>;
  /** A body that is a text is sent as it stands. */
  send(method: string, path: string, body?: unknown, options?: CallOptions): Promise<unknown>;
  post(path: string, body?: unknown, options?: CallOptions): Promise<unknown>;
}

/** The base of every family of calls: one service address and one login. */
export interface ServiceConnection extends Calls {
  readonly accessToken: string;
  /** Calls that fail also on a refusal with status 200. Not for tasks: one that has failed was accepted. */
  readonly strict: Calls;
  apiUrl(path: string): string;
  /** For addresses that the service hands out, which may be relative. */
  resolveApiUrl(address: string): string;
  /** The same service with another login; an empty token sends none. */
  withToken(accessToken: string): ServiceConnection;
}

export interface ConnectionOptions {
  baseUrl?: string;
  accessToken?: string;
}

export function connectService({
  baseUrl = API_BASE_URL,
  accessToken = '',
}: ConnectionOptions = {}): ServiceConnection {
  const base = baseUrl.replace(/\/+$/, '');
  const apiUrl = (path: string) => `${base}/${path.replace(/^\/+/, '')}`;
  function callsWith(isStrict: boolean): Calls {
    const send: Calls['send'] = (method, path, body, { headers, signal, ...options } = {}) => {
      const text = body === undefined || typeof body === 'string' ? body : JSON.stringify(body);
      const request = { method, headers, signal, body: text };
      return requestJson(apiUrl(path), request, accessToken, { isStrict, ...options });
    };
    return {
      get: (path, options) => send('GET', path, undefined, options),
      send,
      post: (path, body, options) => send('POST', path, body, options),
    };
  }
  return {
    accessToken,
    ...callsWith(false),
    strict: callsWith(true),
    apiUrl,
    resolveApiUrl: (address) => (hasHttpScheme(address) ? address : apiUrl(address)),
    withToken: (token) => connectService({ baseUrl, accessToken: token }),
  };
}
