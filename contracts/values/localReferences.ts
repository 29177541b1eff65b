const DRIVE_PATH = /^[a-z]:[\\/]/i;

/** A path, an address that only this computer understands, or inline data: it must not be sent. */
export const looksLikeLocalReference = (text: string): boolean =>
  /^(?:file|data|blob|orvx-local):/i.test(text) || isWindowsPath(text);

/** A saved file that the client can show. */
export const isLocalPreviewAsset = (text: string): boolean =>
  text.startsWith('orvx-local://') || /^file:\/\//i.test(text) || isWindowsPath(text);

/**
 * A path of this computer. Only here "/…" counts: elsewhere it may be an address on the service.
 * @public
 */
export const isAbsoluteLocalPath = (text: string): boolean => /^\/(?!\/)/.test(text) || isWindowsPath(text);

const isWindowsPath = (text: string): boolean => DRIVE_PATH.test(text) || text.startsWith('\\\\');
