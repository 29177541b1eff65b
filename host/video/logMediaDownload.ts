/*
 * Writes one diagnostic entry for each media download that was saved or failed, both through the
 * same helper, which adds the time and a fixed method and path.
 */
import { appendApiDebug, type LogOwner } from '../cloud/diagnosticLog';

/** The address may carry a signature, so only its host is logged. */
const logDownload = (owner: LogOwner, outcome: object): Promise<void> =>
  appendApiDebug(owner, { time: new Date().toISOString(), method: 'DOWNLOAD', path: '<media>', ...outcome });

/**
 * `new URL` throws on an address that doesn't parse, so call this only with one that was checked
 * before.
 */
export const logMediaSaved = (owner: LogOwner, url: string): Promise<void> =>
  logDownload(owner, {
    host: new URL(url).host,
    ok: true,
    status: 200,
    statusText: 'saved-remote-media',
    response: 'stream_saved',
  });

/**
 * Takes no address, so the entry has no host. The caller must mask the text beforehand.
 */
export const logMediaFailure = (owner: LogOwner, statusText: string, maskedText: string): Promise<void> =>
  logDownload(owner, { ok: false, status: 0, statusText, response: maskedText });
