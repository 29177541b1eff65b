import type { ResolveFile } from '../Desktop';
import type { RequestHandler } from './PageServer';
import { sendFile } from './sendFile';

/**
 * Serves files under a custom scheme such as `name://…`. The browser is redirected to the pages' origin, with the whole
 * address appended to the path.
 */
export class FileSchemes {
  static readonly path = '/-/files/';
  private readonly schemes = new Map<string, ResolveFile>();

  readonly handler: RequestHandler = {
    request: async (request, response) => {
      const address = decodeURIComponent(request.url?.slice(FileSchemes.path.length) ?? '');
      const path = await this.schemes.get(address.slice(0, address.indexOf(':')))?.(address, request.method);
      // Nothing in such a file may act with the rights of the pages that show it.
      const headers = { 'content-security-policy': 'sandbox', 'cache-control': 'no-cache' };
      if (path) await sendFile(request, response, path, headers);
      else response.writeHead(404).end();
    },
  };

  serve(scheme: string, resolve: ResolveFile): void {
    this.schemes.set(scheme, resolve);
  }

  names(): string[] {
    return [...this.schemes.keys()];
  }
}
