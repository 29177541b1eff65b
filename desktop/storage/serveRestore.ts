import type { RequestHandler } from '../server/PageServer';
import { retryWhileHeld } from '../system/retryWhileHeld';
import type { StorageJournal } from './StorageJournal';

/** Tells a page that asks for `<path><its write counter>` what it must put back; null for nothing. */
export const serveRestore = (path: string, journal: StorageJournal, onAsked: () => void): RequestHandler => ({
  isSecret: true,
  async request(request, response) {
    onAsked();
    const browserWrites = Number(request.url?.slice(path.length)) || 0;
    const restore = await retryWhileHeld(() => journal.takeRestore(browserWrites));
    const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' };
    response.writeHead(200, headers).end(JSON.stringify(restore));
  },
});
