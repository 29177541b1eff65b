/*
 * Matches commands sent to the browser with the answers that arrive later, and hands events to the
 * listeners of their session. Sessions send through `ask` or `write`, which number each command
 * and write it to the output pipe. In the other direction, `read` cuts the input into messages,
 * and `receive` settles the waiting promise or passes an event on. The sessions share one counter
 * and one map of waiting commands, so an id is unique across them all. Once the input closes or
 * either pipe fails, pending commands are rejected and nothing more is written.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Listener = (parameters: unknown) => void;

interface Incoming {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
}

interface Waiting {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The browser refused a command, or ended before it answered. */
export class ProtocolError extends Error {
  override name = 'ProtocolError';
}

/** Speaks the debugging protocol over the browser's two pipes: JSON texts, each ended by a zero byte. */
export class ProtocolConnection {
  /**
   * Must stay above `sessions`, whose initial value reads it. It is registered under undefined,
   * because the browser's own messages carry no session id.
   */
  readonly browser = new ProtocolSession(this, undefined);
  private readonly sessions = new Map<string | undefined, ProtocolSession>([[undefined, this.browser]]);
  private readonly waiting = new Map<number, Waiting>();
  private readonly output: Writable;
  private lastId = 0;
  private closed = false;
  private unfinished: Buffer[] = [];

  constructor(input: Readable, output: Writable) {
    this.output = output;
    input.on('data', (chunk: Buffer) => this.read(chunk));
    input.on('close', () => this.end());
    // The browser may exit between two writes; `end` rejects the pending commands.
    input.on('error', () => this.end());
    output.on('error', () => this.end());
  }

  session(id: string): ProtocolSession {
    let session = this.sessions.get(id);
    if (!session) {
      session = new ProtocolSession(this, id);
      this.sessions.set(id, session);
    }
    return session;
  }

  ask(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    if (this.closed) return Promise.reject(new ProtocolError(`${method}: the browser has ended`));
    return new Promise((resolve, reject) => {
      // `write` returns the id synchronously, so the entry is in place before a later `data` event
      // can bring the answer.
      this.waiting.set(this.write(method, params, sessionId), { method, resolve, reject });
    });
  }

  write(method: string, params: unknown, sessionId: string | undefined): number {
    this.lastId += 1;
    // After the end, the id still counts up but the command is dropped silently; only `ask`
    // reports it.
    if (!this.closed) {
      this.output.write(`${JSON.stringify({ id: this.lastId, method, params, sessionId })}\0`);
    }
    return this.lastId;
  }

  private read(chunk: Buffer): void {
    let start = 0;
    // A chunk may hold several messages or part of one. For `{"id":1}\0{"i`, the zero byte is at
    // 8, so the first 8 bytes are parsed, `start` becomes 9, and the last 3 bytes wait in
    // `unfinished`.
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      // The pieces are joined as bytes before decoding, so a character split between two chunks
      // stays whole.
      const text = this.unfinished.length ? Buffer.concat([...this.unfinished, last]) : last;
      this.unfinished = [];
      start = end + 1;
      this.receive(JSON.parse(text.toString()));
    }
    if (start < chunk.length) this.unfinished.push(chunk.subarray(start));
  }

  private receive(message: Incoming): void {
    if (message.method) {
      // Events for a session that was not requested through `session` are dropped.
      this.sessions.get(message.sessionId)?.emit(message.method, message.params);
      if (message.method === 'Target.detachedFromTarget') this.sessions.delete(message.params?.sessionId);
      return;
    }
    const waiting = this.waiting.get(message.id ?? 0);
    // Answers to commands sent with `write` alone end here, errors included, since they have no
    // entry. Ids start at 1, so the substitute 0 matches nothing.
    if (!waiting) return;
    this.waiting.delete(message.id ?? 0);
    if (message.error) waiting.reject(new ProtocolError(`${waiting.method}: ${message.error.message}`));
    else waiting.resolve(message.result);
  }

  private end(): void {
    this.closed = true;
    for (const { method, reject } of this.waiting.values()) {
      reject(new ProtocolError(`${method}: the browser has ended`));
    }
    // `end` can run twice, on an error and then on close; the second run finds nothing left to
    // reject.
    this.waiting.clear();
  }
}

/** Commands and events of one page, or of the browser itself. */
export class ProtocolSession {
  readonly id: string | undefined;
  private readonly connection: ProtocolConnection;
  private readonly listeners = new Map<string, Set<Listener>>();

  constructor(connection: ProtocolConnection, id: string | undefined) {
    this.connection = connection;
    this.id = id;
  }

  send<Method extends keyof Commands>(
    method: Method,
    ...[params]: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']> {
    return this.connection.ask(method, params, this.id) as Promise<Commands[Method]['returnType']>;
  }

  /** Sends a command and ignores its result. */
  tell<Method extends keyof Commands>(method: Method, ...[params]: Commands[Method]['paramsType']): void {
    this.connection.write(method, params, this.id);
  }

  /** The session of something inside this one, such as a frame that has a process of its own. */
  inner(id: string): ProtocolSession {
    return this.connection.session(id);
  }

  on<Name extends keyof Events>(name: Name, listener: (parameters: Events[Name][0]) => void): () => void {
    // A set keeps one copy of a listener, so adding the same function twice calls it once, and
    // either returned function removes it.
    const listeners = this.listeners.get(name) ?? new Set();
    this.listeners.set(name, listeners.add(listener as Listener));
    return () => listeners.delete(listener as Listener);
  }

  emit(name: string, parameters: unknown): void {
    for (const listener of this.listeners.get(name) ?? []) listener(parameters);
  }
}
