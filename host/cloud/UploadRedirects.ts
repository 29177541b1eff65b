import { randomUUID } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Dispatcher } from 'undici';

/**
 * Lets a multipart upload follow a 307 or 308. The proxy streams the body and can't repeat it, so it redirects the page
 * to a single-use path of its own, and the browser sends the file again. Pages never name the target themselves.
 */
export class UploadRedirects {
  private readonly baseUrl: string;
  private readonly targets = new Map<string, URL>();

  constructor(baseUrl: string) {
    this.baseUrl = baseUrl;
  }

  /** Where a request to the proxy goes. Only the service's own origin may see the login. */
  target(path: string): { url: string; isService: boolean } {
    const url = this.targets.get(path);
    this.targets.delete(path);
    if (!url) return { url: this.baseUrl + path, isService: true };
    return { url: url.href, isService: url.origin === new URL(this.baseUrl).origin };
  }

  /** The path below the proxy that continues the upload; empty for any other request or reply. */
  nextPath(url: string, incoming: IncomingMessage, { statusCode, headers }: Dispatcher.ResponseData): string {
    const { location } = headers;
    const isUpload = incoming.headers['content-type']?.startsWith('multipart/form-data');
    if (!isUpload || (statusCode !== 307 && statusCode !== 308) || typeof location !== 'string') return '';
    const path = `redirected/${randomUUID()}`;
    this.targets.set(`/${path}`, new URL(location, url));
    return path;
  }
}
