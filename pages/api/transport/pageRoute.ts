/** The one setting for the service address; empty where none is set. */
export const API_BASE_URL = (globalThis.orvanta?.apiBaseUrl ?? '').replace(/\/+$/, '');

/**
 * The address at which the page itself reaches the service: a road on its own origin, from where the host
 * passes the call on. Without a host, and for other addresses, the address stays as it is.
 */
export function pageRoute(address: string): string {
  const isOwnService = globalThis.orvanta && API_BASE_URL && address.startsWith(`${API_BASE_URL}/`);
  return isOwnService ? `/dev-api${address.slice(API_BASE_URL.length)}` : address;
}
