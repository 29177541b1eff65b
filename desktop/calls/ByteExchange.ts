import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { RequestHandler } from '../server/PageServer';

/** A page fetches its answer at once. */
const patience = 60_000;

/**
 * Transfers the bytes of calls over HTTP, because the debugging protocol would freeze the page with them. Each piece is
 * handed over once, under a name that only its call knows.
 */
export class ByteExchange {
  static readonly path = '/-/bytes/';
  private readonly arriving = new Map<string, Arrival>();
  private readonly leaving = new Map<string, Uint8Array>();

  readonly handler: RequestHandler = {
    request: (request, response) => {
      const id = request.url?.slice(ByteExchange.path.length) ?? '';
      if (request.method === 'PUT') this.take(id, request, response);
      else this.give(id, response);
    },
  };

  /** The bytes that a page uploads under this name, whether they arrive before or after this call. */
  async receive(id: string): Promise<Uint8Array> {
    try {
      return await this.arrival(id).bytes;
    } finally {
      this.arriving.delete(id);
    }
  }

  /** Keeps the bytes until the page has fetched them or they expire. */
  offer(bytes: Uint8Array): string {
    const id = randomBytes(12).toString('base64url');
    this.leaving.set(id, bytes);
    setTimeout(() => this.leaving.delete(id), patience).unref();
    return id;
  }

  private arrival(id: string): Arrival {
    let arrival = this.arriving.get(id);
    if (!arrival) {
      arrival = new Arrival();
      this.arriving.set(id, arrival);
    }
    return arrival;
  }

  private take(id: string, request: IncomingMessage, response: ServerResponse): void {
    const arrival = this.arrival(id);
    const size = Number(request.headers['content-length']);
    let bytes: Buffer;
    try {
      bytes = Buffer.allocUnsafeSlow(size);
    } catch (error) {
      arrival.reject(error as Error);
      response.writeHead(413).end();
      return;
    }
    let length = 0;
    request.on('data', (chunk: Buffer) => {
      length += chunk.copy(bytes, length);
    });
    request.on('close', () => {
      if (length === size) arrival.resolve(bytes);
      else arrival.reject(new Error('The page ended before all bytes had arrived'));
      response.writeHead(204).end();
    });
  }

  private give(id: string, response: ServerResponse): void {
    const bytes = this.leaving.get(id);
    this.leaving.delete(id);
    if (!bytes) response.writeHead(404).end();
    else response.writeHead(200, { 'content-length': bytes.byteLength }).end(bytes);
  }
}

class Arrival {
  resolve: (bytes: Uint8Array) => void = () => {};
  reject: (error: Error) => void = () => {};
  readonly bytes = new Promise<Uint8Array>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });

  constructor() {
    // It may reject before anything awaits it.
    this.bytes.catch(() => {});
  }
}
