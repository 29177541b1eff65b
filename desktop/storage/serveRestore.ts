import type { RequestHandler } from '../server/PageServer';
import type { StorageJournal } from './StorageJournal';

/** Tells a page that asks for `<path><its write counter>` what it must put back; null for nothing. */
export const serveRestore = (path: string, journal: StorageJournal, onAsked: () => void): RequestHandler => ({
  isSecret: true,
  request(request, response) {
    onAsked();
    const browserWrites = Number(request.url?.slice(path.length)) || 0;
    const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' };
    response.writeHead(200, headers).end(JSON.stringify(journal.takeRestore(browserWrites)));
  },
});
