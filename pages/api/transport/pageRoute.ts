/** The one setting for the service address; empty where none is set. */
export const API_BASE_URL = (globalThis.orvanta?.apiBaseUrl ?? '').replace(/\/+$/, '');

/**
 * Maps a service address to the host's proxy on the page's own origin. Other addresses, and all without a host, are
 * unchanged.
 */
export function pageRoute(address: string): string {
  const isOwnService = globalThis.orvanta && API_BASE_URL && address.startsWith(`${API_BASE_URL}/`);
  return isOwnService ? `/dev-api${address.slice(API_BASE_URL.length)}` : address;
}
