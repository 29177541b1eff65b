import type { Chance } from './Chance';
import type { ServiceReply, ServiceRequest } from './openRoutes';
import { pictureBytes } from './pictureBytes';
import type { SimulatedService } from './SimulatedService';
import type { SimulatedTime } from './SimulatedTime';

/** A call that neither answers nor fails. */
const never = () => new Promise<never>(() => {});

/** A gateway's own page, as when a network asks its user to sign in. */
const FOREIGN_PAGE = '<html>Please sign in</html>';

/** A stalled request can arrive long after the page has given it up, unless the host has closed its connection. */
const LONGEST_REQUEST_MS = 900_000;
/** The system still delivers what an ended process has sent. */
const LONGEST_AFTER_END_MS = 150_000;
const LONGEST_REPLY_MS = 1_800_000;

export interface FetchOptions extends Pick<ServiceRequest, 'method' | 'headers'> {
  body?: Uint8Array | string;
  redirect?: 'follow' | 'manual';
  signal?: AbortSignal;
  /** The host names one for files only. */
  dispatcher?: object;
  /** Aborted when the host's process ends. */
  ended?: AbortSignal;
}

export interface Download {
  status: number;
  headers: Record<string, string>;
  bytes: Buffer;
}

const untilAborted = <Result>(work: Promise<Result>, signal?: AbortSignal): Promise<Result> =>
  new Promise((resolve, reject) => {
    if (signal?.aborted) reject(signal.reason);
    signal?.addEventListener('abort', () => reject(signal.reason));
    work.then(resolve, reject);
  });

const LONGEST_UPLOAD_MS = 240_000;
const KEEP_ALIVE_MS = 12 * 60_000;
const EVENT_STREAM = 'text/event-stream';

/** The connection between client and service. It can lose or delay a request or its reply. */
export class SimulatedNetwork {
  isReliable = false;
  isDown = false;
  /** The status with which a gateway refuses everything, as while the service is being updated. */
  refusal = 0;
  /** Of requests and replies. */
  private underWay = 0;
  /** By address, if they name their request: a broken proxy can give one the answer of the one before. */
  private readonly lastAnswers = new Map<string, ServiceReply>();
  private readonly time: SimulatedTime;
  private readonly chance: Chance;
  private readonly service: SimulatedService;

  constructor(time: SimulatedTime, chance: Chance, service: SimulatedService) {
    this.time = time;
    this.chance = chance;
    this.service = service;
  }

  /** The host's `fetch`, which follows redirects unless told not to. */
  async fetch(url: URL | string, options: FetchOptions) {
    const { method, headers = {}, body, redirect, signal, dispatcher, ended } = options;
    if (dispatcher) {
      const { status, headers, bytes } = await this.download(new URL(url), signal);
      return { ok: status < 300, status, statusText: '', headers: new Headers(headers), body: [bytes] };
    }
    const request = { url: String(url), method, headers, body: body && Buffer.from(body).toString() };
    let reply = await untilAborted(this.carry(request, signal, ended), signal);
    if (redirect !== 'manual' && reply.status === 307)
      reply = await untilAborted(this.carry(request, signal, ended), signal);
    if (redirect !== 'manual' && reply.status === 302) reply = { status: 404, text: '{}' };
    const { status, text, stream } = reply;
    return {
      ok: status >= 200 && status < 300,
      status,
      statusText: '',
      headers: { get: () => (stream ? EVENT_STREAM : 'application/json') },
      body: stream ? this.carryStream(stream, signal) : [Buffer.from(text)],
    };
  }

  /** A result, or what servers and gateways send in its place. */
  async download({ href }: URL, signal?: AbortSignal): Promise<Download> {
    await untilAborted(this.time.wait(this.chance.between(10, 2_000)), signal);
    if (this.isDown || this.fails(0.15))
      throw Object.assign(new Error('The connection broke'), { code: 'ECONNRESET' });
    const bytes = pictureBytes(href.replace(/\?.*/, ''));
    const whole = { status: 200, headers: { 'content-type': 'image/png' }, bytes };
    if (!this.service.isResultAt(href)) return { ...whole, status: 403 };
    if (!this.fails(0.25)) return whole;
    const half = bytes.subarray(0, bytes.length >> 1);
    return this.chance.pick<Download>([
      { ...whole, bytes: half },
      { ...whole, bytes: Buffer.from('{"code":500,"message":"busy"}') },
      { ...whole, headers: {}, bytes: Buffer.from(FOREIGN_PAGE) },
      { ...whole, status: 202, bytes: Buffer.alloc(99) },
      { ...whole, status: 206, bytes: bytes.subarray(half.length) },
    ]);
  }

  private async carry(
    request: ServiceRequest,
    closed?: AbortSignal,
    ended?: AbortSignal,
  ): Promise<ServiceReply> {
    const isStream = request.headers.Accept === EVENT_STREAM;
    if (this.isDown && this.fails(0.5))
      throw Object.assign(new Error('No address'), { syscall: 'getaddrinfo' });
    if (this.isDown) return this.fail(isStream);
    const sentAt = this.time.now();
    await this.travel(LONGEST_REQUEST_MS);
    const isLate = this.time.now() - sentAt > LONGEST_AFTER_END_MS;
    if (closed?.aborted || (ended?.aborted && isLate)) return never();
    if (this.fails(0.08)) return this.fail(isStream);
    if (this.fails(0.04)) return { status: this.chance.pick([502, 503, 504]), text: '{}' };
    if (this.fails(0.01)) return { status: this.chance.pick([200, 401, 403]), text: FOREIGN_PAGE };
    if (this.refusal) return { status: this.refusal, text: '{"detail":"Refused"}' };
    const answer = await this.service.answer(request);
    if (!answer || this.isDown || this.fails(0.08)) return this.fail(isStream);
    // The service's gateway scenarios can't replace a stream.
    if (answer.stream && this.fails(0.04)) return { status: this.chance.pick([302, 307, 429]), text: '{}' };
    if (this.fails(0.02)) return { status: 504, text: '{}' };
    if (this.fails(0.01)) return { status: this.chance.pick([200, 401, 403]), text: FOREIGN_PAGE };
    const swapped = this.lastAnswers.get(request.url);
    if (answer.text.includes('client_request_id')) this.lastAnswers.set(request.url, answer);
    if (swapped && request.method === 'POST' && this.fails(0.01)) return swapped;
    await this.travel(LONGEST_REPLY_MS);
    // A sleeping computer receives the reply when it wakes.
    await this.time.wait(0);
    return answer;
  }

  /** A stream arrives in pieces that end anywhere, also inside a character, and can break between any two. */
  private async *carryStream(stream: AsyncIterable<Buffer>, signal?: AbortSignal) {
    for await (const bytes of stream) {
      const cut = this.chance.happens(0.2) ? this.chance.between(1, bytes.length) : bytes.length;
      for (const piece of [bytes.subarray(0, cut), bytes.subarray(cut)].filter(({ length }) => length > 0)) {
        await this.time.wait(this.chance.between(1, 400));
        signal?.throwIfAborted();
        if (this.isDown || this.fails(0.03)) await this.fail(true);
        yield piece;
      }
    }
  }

  upload(): Promise<void> {
    const isLarge = this.fails(0.1);
    return this.time.wait(this.chance.between(100, isLarge ? LONGEST_UPLOAD_MS : 3_000));
  }

  /** Some failures are silent. Streams have no time limit, so only TCP keep-alive ends theirs. */
  private async fail(isStream: boolean): Promise<never> {
    if (this.fails(0.2)) await (isStream ? this.time.wait(KEEP_ALIVE_MS) : never());
    await this.time.wait(this.chance.between(1, 30_000));
    throw new TypeError('fetch failed');
  }

  get isCarrying(): boolean {
    return this.underWay > 0;
  }

  private async travel(longestMs: number): Promise<void> {
    const isLate = this.fails(0.03);
    const duration = isLate ? this.chance.between(1_000, longestMs) : this.chance.between(1, 400);
    this.underWay += 1;
    await this.time.wait(duration, true);
    this.underWay -= 1;
  }

  private fails(share: number): boolean {
    return !this.isReliable && this.chance.happens(share);
  }
}
