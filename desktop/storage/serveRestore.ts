import type { RequestHandler } from '../server/PageServer';
import type { StorageJournal } from './StorageJournal';

export const restorePath = '/-/restore/';

/** Tells a page that starts with `<path><its write counter>` what it must put back; null for nothing. */
export const serveRestore = (journal: StorageJournal): RequestHandler => ({
  request(request, response) {
    const browserWrites = Number(request.url?.slice(restorePath.length)) || 0;
    const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' };
    response.writeHead(200, headers).end(JSON.stringify(journal.takeRestore(browserWrites)));
  },
});
