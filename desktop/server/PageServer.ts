import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';

/** Answers the requests below one path of the pages' origin. */
export interface RequestHandler {
  request(request: IncomingMessage, response: ServerResponse): void | Promise<void>;
  /** Also answers without the cookie, since its path is a secret itself. */
  isSecret?: boolean;
  /** Takes over a connection that is to become a web socket. */
  upgrade?(request: IncomingMessage, socket: Socket, head: Buffer): void;
}

/**
 * Serves the pages' one origin on a loopback port. It can hand out any file of the user, so it answers only
 * requests that name the origin and carry a cookie which this browser profile alone was given.
 */
export class PageServer {
  readonly cookie = { name: 'shell', value: randomBytes(32).toString('base64url') };
  private readonly server: Server;
  private readonly host: string;
  private readonly handlers: { path: string; handler: RequestHandler }[] = [];
  private readonly opened: Promise<void>;
  private announceOpen = () => {};
  /** The browser requests the first page before its cookie can be set. That page holds no user data. */
  private asked = false;
  /** A request with the cookie has arrived. */
  private known = false;

  /** `host` is the name under which the browser reaches the pages; the port it sees is always 80. */
  constructor(host: string) {
    this.host = host;
    this.opened = new Promise((resolve) => {
      this.announceOpen = resolve;
    });
    this.server = createServer(async (request, response) => {
      await this.opened;
      const isFirst = !this.asked && request.url === '/' && request.headers.host === host;
      if (this.admits(request) || isFirst) {
        this.asked = true;
        this.known ||= !isFirst;
        await this.answer(request, response);
      } else if (request.headers.host === host && this.handlerFor(request)?.isSecret) {
        await this.answer(request, response);
      } else if (this.known || request.headers.host !== host) {
        response.writeHead(403).end();
      } else {
        // Another client took the one request without a cookie: make the browser retry with its cookie.
        response.writeHead(307, { location: request.url }).end();
      }
    });
    this.server.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
      const handler = this.admits(request) ? this.handlerFor(request) : undefined;
      if (handler?.upgrade) handler.upgrade(request, socket, head);
      else socket.destroy();
    });
    // A page may leave a connection open for as long as it lives.
    this.server.requestTimeout = 0;
  }

  async listen(): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.server.once('error', reject).listen(0, '127.0.0.1', resolve);
    });
    return (this.server.address() as AddressInfo).port;
  }

  /** The longest matching path decides who answers. */
  mount(path: string, handler: RequestHandler): void {
    this.handlers.push({ path, handler });
    this.handlers.sort((left, right) => right.path.length - left.path.length);
  }

  /** Starts answering, including requests that have been held until now. */
  open(): void {
    this.announceOpen();
  }

  private admits(request: IncomingMessage): boolean {
    const cookies = request.headers.cookie?.split('; ') ?? [];
    return request.headers.host === this.host && cookies.includes(`${this.cookie.name}=${this.cookie.value}`);
  }

  /** A failing request must not end the program. */
  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.handlerFor(request)?.request(request, response);
    } catch (error) {
      console.error(`${request.url} could not be answered:`, error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }

  private handlerFor(request: IncomingMessage): RequestHandler | undefined {
    return this.handlers.find(({ path }) => request.url?.startsWith(path))?.handler;
  }
}
