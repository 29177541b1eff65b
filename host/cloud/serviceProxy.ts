import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { PassThrough } from 'node:stream';
import { finished, pipeline } from 'node:stream/promises';
import { request } from 'undici';
import type { HostContext } from '../bridge/HostContext';
import { recordsSaved } from './recordsSaved';
import { UploadRedirects } from './UploadRedirects';

export const serviceProxyPath = '/dev-api/';

/** They concern the page's own connection to the host, or name the page's origin, which means nothing elsewhere. */
const ownHeaders =
  /^(?:host|connection|keep-alive|transfer-encoding|upgrade|expect|te|trailer|cookie|origin|referer|proxy-.*|sec-.*)$/;

/** All that pages need of a reply. Others would act on the page's own origin: cookies, or orders to clear its storage. */
const replyHeaders = ['content-type', 'content-length', 'content-encoding', 'cache-control', 'retry-after'];

/**
 * Passes on what a page must send to the service itself, such as uploads of large files. To the page the service
 * is a path on its own origin.
 */
export function serviceProxy({ cloud, desktop }: HostContext): RequestListener {
  const redirects = new UploadRedirects(cloud.cloudApiBaseUrl);
  return async (incoming, response) => {
    const stop = new AbortController();
    response.once('close', () => stop.abort());
    try {
      await recordsSaved(desktop, incoming.method ?? '');
      const path = (incoming.url ?? '').slice(serviceProxyPath.length - 1);
      const { url, isService } = redirects.target(path);
      const { authorization, ...headers } = passedHeaders(incoming);
      const reply = await request(url, {
        dispatcher: cloud.connections.anywhere,
        method: incoming.method as 'GET',
        headers: isService ? { ...headers, authorization } : headers,
        body: bodyOf(incoming),
        signal: stop.signal,
      });
      const next = redirects.nextPath(url, incoming, reply);
      if (next) {
        await Promise.all([reply.body.dump(), drain(incoming)]);
        response.writeHead(307, { location: serviceProxyPath + next, 'cache-control': 'no-store' }).end();
        return;
      }
      response.writeHead(reply.statusCode, {
        ...Object.fromEntries(
          replyHeaders.flatMap((name) => (reply.headers[name] ? [[name, reply.headers[name]]] : [])),
        ),
        // Whatever the service sends, it is no document of this origin.
        'content-security-policy': 'sandbox',
        'x-content-type-options': 'nosniff',
      });
      await pipeline(reply.body, response);
    } catch {
      await breakOff(incoming, response);
    }
  };
}

const passedHeaders = ({ headers }: IncomingMessage): Record<string, string | string[] | undefined> =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !ownHeaders.test(name)));

/** A stream of its own: a failing call would otherwise end the page's connection together with its body. */
function bodyOf(incoming: IncomingMessage): PassThrough | null {
  const { 'content-length': length, 'transfer-encoding': encoding } = incoming.headers;
  return length || encoding ? incoming.pipe(new PassThrough()) : null;
}

/** What was not read would reach the browser as a reset, ahead of the reply. */
const drain = (incoming: IncomingMessage): Promise<void> =>
  finished(incoming.unpipe().resume()).catch(() => {});

/**
 * Tells the page that the connection failed. Closing it without a word would make the browser send the request a
 * second time by itself, so a reply is begun first, and then cut off.
 */
async function breakOff(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
  if (!response.headersSent && !response.destroyed) {
    response.writeHead(502, { 'content-length': 1 }).flushHeaders();
    await drain(incoming);
  }
  response.destroy();
}
