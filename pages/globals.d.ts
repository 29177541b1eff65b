import type { PageBridge } from '../contracts/bridge/PageBridge';

declare global {
  /** The only way from a page to the host. Missing in a plain browser, where `globalThis.orvanta` is undefined. */
  var orvanta: PageBridge<Blob | Uint8Array, File>;
}
