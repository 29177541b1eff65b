import { request as forward, type IncomingMessage } from 'node:http';
import { connect } from 'node:net';
import { join, posix } from 'node:path';
import type { RequestHandler } from './PageServer';
import { sendFile } from './sendFile';

/** The built pages in a folder, or the address of a server that builds them on the fly. */
export type PageSource = { folder: string } | { server: string };

export function servePages(source: PageSource): RequestHandler {
  return 'folder' in source ? pagesInFolder(source.folder) : pagesOfServer(new URL(source.server));
}

function pagesInFolder(folder: string): RequestHandler {
  return {
    async request(request, response) {
      const path = filePath(request.url ?? '/');
      if (path === null) {
        response.writeHead(400).end();
        return;
      }
      // Built files carry a hash of their content in their name, so the browser may keep them compiled.
      const built = request.url?.startsWith('/assets/');
      await sendFile(request, response, join(folder, path), {
        'cache-control': built ? 'max-age=31536000, immutable' : 'no-cache',
      });
    },
  };
}

/** The path inside the folder; null for an address that can't be decoded or is not allowed. */
export function filePath(address: string): string | null {
  try {
    const path = decodeURIComponent(new URL(address, 'http://pages').pathname);
    // Backslashes and colons are path syntax on Windows, and no built file has one in its name.
    if (/[\0\\:]/.test(path)) return null;
    // The path starts with a slash, so normalising removes every "..". Windows rules would keep a UNC root.
    return posix.normalize(path.endsWith('/') ? `${path}index.html` : path);
  } catch {
    return null;
  }
}

/** Proxies everything, including web sockets, so that pages keep their origin in development. */
function pagesOfServer(server: URL): RequestHandler {
  const { hostname, port, host } = server;
  // The cookie is for this server alone.
  const headersOf = ({ headers: { cookie, ...headers } }: IncomingMessage) => ({ ...headers, host });
  return {
    request(request, response) {
      const { method, url: path } = request;
      const asked = forward({ hostname, port, path, method, headers: headersOf(request) }, (answer) => {
        response.writeHead(answer.statusCode ?? 502, answer.headers);
        answer.pipe(response);
      });
      // The development server is down, so the page sees a failed connection.
      asked.on('error', () => response.destroy());
      request.pipe(asked);
    },
    upgrade(request, socket, head) {
      const target = connect(Number(port), hostname, () => {
        const headers = Object.entries(headersOf(request));
        const lines = [`GET ${request.url} HTTP/1.1`, ...headers.map(([name, value]) => `${name}: ${value}`)];
        target.write(`${lines.join('\r\n')}\r\n\r\n`);
        target.write(head);
        target.pipe(socket).pipe(target);
      });
      target.on('error', () => socket.destroy());
      socket.on('error', () => target.destroy());
    },
  };
}
