import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify';
import type { Route } from '../../../service/http/Call';
import { serveRoutes } from '../../../service/http/serveRoutes';
import type { ServiceState } from '../../../service/state/ServiceState';

export interface ServiceRequest {
  method: string;
  url: string;
  headers: Record<string, string>;
  body?: string;
}

export interface ServiceReply {
  status: number;
  text: string;
  /** The body of an event stream, in place of `text`. */
  stream?: AsyncIterable<Buffer>;
}

interface Endpoint {
  method: string;
  path: RegExp;
  handler(request: FastifyRequest, reply: FastifyReply): Promise<unknown>;
}

/**
 * The practice service's routes without a server: one function takes a request and gives the reply, or nothing when
 * the service drops the connection. Nothing in it waits for real time.
 */
export function openRoutes(state: ServiceState, routes: Route[]) {
  const endpoints: Endpoint[] = [];
  const app = {
    route({ method, url, handler }: { method: string; url: string; handler: Endpoint['handler'] }) {
      // A path `/items/:id` becomes `^/items/(?<id>[^/]+)$`, which matches `/items/7` but not
      // `/items/7/log`.
      endpoints.push({ method, path: new RegExp(`^${url.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`), handler });
    },
  };
  serveRoutes(app as unknown as FastifyInstance, () => state, routes);

  return async ({ method, url, headers, body }: ServiceRequest): Promise<ServiceReply | null> => {
    const { pathname, searchParams } = new URL(url);
    // The first registered match wins, so the order of routes matters when two patterns fit the
    // same path.
    const endpoint = endpoints.find((each) => each.method === method && each.path.test(pathname));
    // `SimulatedService.answer` catches this, notes it in `errors` and returns null, as for a
    // dropped connection.
    if (!endpoint) throw new Error(`The simulated service has no ${method} ${pathname}`);
    // Values are decoded only after matching, so an encoded slash stays within its parameter:
    // `a%2Fb` arrives as `a/b`.
    const params = Object.entries(endpoint.path.exec(pathname)?.groups ?? {});
    const request = {
      method,
      url: pathname,
      headers: { authorization: headers.authorization ?? headers.Authorization, ...headers },
      body: body && JSON.parse(body),
      params: Object.fromEntries(params.map(([name, value]) => [name, decodeURIComponent(value)])),
      query: Object.fromEntries(searchParams),
      raw: { socket: { destroy() {} } },
    };
    // Stays null unless the handler calls `send`; that is how a dropped connection shows.
    let answer: ServiceReply | null = null;
    let status = 200;
    const reply = {
      raw: { once() {} },
      hijack() {},
      header: () => reply,
      code(given: number) {
        // `send` copies the status at that moment, so a later `code` would have no effect on the
        // answer.
        status = given;
        return reply;
      },
      send(content: string | AsyncIterable<Buffer>) {
        answer =
          typeof content === 'string' ? { status, text: content } : { status, text: '', stream: content };
      },
    };
    await endpoint.handler(request as unknown as FastifyRequest, reply as unknown as FastifyReply);
    return answer;
  };
}
