import type { IncomingMessage, RequestListener, ServerResponse } from 'node:http';
import { PassThrough } from 'node:stream';
import { finished, pipeline } from 'node:stream/promises';
import { request } from 'undici';
import type { HostContext } from '../bridge/HostContext';
import { errorCode } from '../files/errorCode';
import { MAX_RESULT_BYTES, withinLimit } from './publicHttpAsset';
import { recordsNotSaved, recordsSaved } from './recordsSaved';
import { UploadRedirects } from './UploadRedirects';

export const serviceProxyPath = '/dev-api/';

/** Hop-by-hop headers, and those that name the page's origin. */
const ownHeaders =
  /^(?:host|connection|keep-alive|transfer-encoding|upgrade|expect|te|trailer|cookie|origin|referer|proxy-.*|sec-.*)$/;

/** Only these pass. Others, such as cookies or Clear-Site-Data, would act on the page's own origin. */
const replyHeaders = ['content-type', 'content-length', 'content-encoding', 'cache-control', 'retry-after'];

/**
 * Proxies the requests that a page sends itself, such as large uploads, from a path on its own origin to the service.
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
        // A reply must never run as a document of this origin.
        'content-security-policy': 'sandbox',
        'x-content-type-options': 'nosniff',
      });
      await pipeline(withinLimit(reply.body, MAX_RESULT_BYTES), response);
    } catch (error) {
      if (errorCode(error) === recordsNotSaved) await refuse(incoming, response, error as Error);
      else await abortReply(incoming, response);
    }
  };
}

const passedHeaders = ({ headers }: IncomingMessage): Record<string, string | string[] | undefined> =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !ownHeaders.test(name)));

/** A separate stream: a failed request destroys its body, which would close the page's connection. */
function bodyOf(incoming: IncomingMessage): PassThrough | null {
  const { 'content-length': length, 'transfer-encoding': encoding } = incoming.headers;
  return length || encoding ? incoming.pipe(new PassThrough()) : null;
}

/** An unread body would make the browser see a reset before the reply. */
const drain = (incoming: IncomingMessage): Promise<void> =>
  finished(incoming.unpipe().resume()).catch(() => {});

/** The same answer as for calls through the host. */
async function refuse(
  incoming: IncomingMessage,
  response: ServerResponse,
  { message }: Error,
): Promise<void> {
  await drain(incoming);
  response.writeHead(400).end(JSON.stringify({ code: recordsNotSaved, detail: message }));
}

/**
 * Reports a failed connection to the page. Browsers resend a request whose connection closes without a reply, so a
 * reply is started and then cut off.
 */
async function abortReply(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
  if (!response.headersSent && !response.destroyed) {
    response.writeHead(502, { 'content-length': 1 }).flushHeaders();
    await drain(incoming);
  }
  response.destroy();
}
