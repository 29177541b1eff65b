/*
 * Speaks the X11 wire protocol over the display's local socket. `open` runs the handshake in
 * `greet`, whose leftover bytes become the first input of the new connection. After that, `send`
 * numbers the requests, `ask` files a resolver under the number, and `read` cuts the stream into
 * messages that `receive` passes to a resolver or emits as events. The display counts requests as
 * well, so after the handshake everything must be written through `send`.
 */
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import type { Rectangle } from '../../Desktop';

interface X11Notices {
  /** A window was made directly on the desktop, and is not a menu or the like. */
  windowCreated: [window: number];
  propertyChanged: [window: number, property: number];
}

export interface Property {
  type: number;
  value: Buffer;
}

const request = {
  changeAttributes: 2,
  internAtom: 16,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
  queryExtension: 98,
};
const eventMask = { propertyChange: 1 << 22, substructureNotify: 1 << 19, substructureRedirect: 1 << 20 };
const notice = { createNotify: 16, propertyNotify: 28 };
const replyKind = 1;

/**
 * A minimal X11 client, for window-manager requests that the browser has no command for. Numbers are little-endian;
 * requests are padded to four bytes.
 */
export class X11Connection extends EventEmitter<X11Notices> {
  readonly root: number;
  private readonly socket: Socket;
  private readonly atoms = new Map<string, Promise<number>>();
  /**
   * Resolvers of requests that await a reply, by sequence number.
   */
  private readonly replies = new Map<number, (reply: Buffer) => void>();
  private sequence = 0;
  private unread: Buffer = Buffer.alloc(0);

  private constructor(socket: Socket, root: number, rest: Buffer) {
    super();
    this.socket = socket;
    this.root = root;
    socket.on('data', (chunk) => this.read(chunk));
    // Losing the display connection isn't fatal here; the browser handles its own.
    socket.on('error', () => {});
    socket.unref();
    // Bytes that came in the same chunk as the end of the handshake would otherwise be lost.
    this.read(rest);
  }

  /** Null when there is no such display or it refuses the connection. */
  static async open(): Promise<X11Connection | null> {
    // Accepts `:0`, `:0.0` and `unix:0`, but not `host:0`, since only the local socket is used.
    const number = /^(?:unix)?:(\d+)/.exec(process.env.DISPLAY ?? '')?.[1];
    if (number === undefined) return null;
    const socket = connect(`/tmp/.X11-unix/X${number}`);
    try {
      return await greet(socket, number, (root, rest) => new X11Connection(socket, root, rest));
    } catch {
      socket.destroy();
      return null;
    }
  }

  atom(name: string): Promise<number> {
    let atom = this.atoms.get(name);
    if (!atom) {
      const text = Buffer.from(name);
      const body = Buffer.concat([u16(text.length, 0), padded(text)]);
      atom = this.ask(request.internAtom, 0, body).then((reply) => reply.readUInt32LE(8));
      // The promise is stored, not the number, so simultaneous calls for a name share one request.
      this.atoms.set(name, atom);
    }
    return atom;
  }

  async property(window: number, name: string): Promise<Property | null> {
    const any = 0;
    // The last number limits the read to 65,536 units of four bytes.
    const reply = await this.ask(request.getProperty, 0, u32(window, await this.atom(name), any, 0, 1 << 16));
    const type = reply.readUInt32LE(8);
    // The reply gives a count of items and the bits in each: 4 items of 32 bits make 16 bytes.
    const size = (reply.readUInt32LE(16) * reply.readUInt8(1)) / 8;
    // Type 0 means that the window has no such property. The zeroed reply made for a failed
    // request ends here too.
    return type === 0 ? null : { type, value: reply.subarray(32, 32 + size) };
  }

  /**
   * Sets a property made of 32-bit numbers. Resolves when the display has it: a busy display may serve a later request
   * of the browser first, such as one for a size that only the new minimum allows.
   */
  async setProperty(window: number, name: string, type: string, values: number[]): Promise<void> {
    const [property, kind] = await Promise.all([this.atom(name), this.atom(type)]);
    this.send(request.changeProperty, 0, u32(window, property, kind, 32, values.length, ...values));
    // Requests are served in order, so the answer to this read shows that the change was made.
    await this.property(window, name);
  }

  /** Subscribes `windowCreated` to new windows. */
  watchDesktop(): void {
    this.watch(this.root, eventMask.substructureNotify);
  }

  watchProperties(window: number): void {
    this.watch(window, eventMask.propertyChange);
  }

  /** Asks the window manager for something about a window. */
  async askManager(window: number, name: string, values: number[]): Promise<void> {
    const clientMessage = 33;
    // The message has a fixed size, so missing values are sent as 0 and those after the fifth are
    // dropped.
    const data = Array.from({ length: 5 }, (_, index) => values[index] ?? 0);
    const event = Buffer.concat([
      Buffer.from([clientMessage, 32, 0, 0]),
      u32(window, await this.atom(name), ...data),
    ]);
    const mask = eventMask.substructureNotify | eventMask.substructureRedirect;
    this.send(request.sendEvent, 0, Buffer.concat([u32(this.root, mask), event]));
  }

  /** The monitors with their places, the first one being the primary. */
  async monitors(): Promise<Rectangle[]> {
    const name = Buffer.from('RANDR');
    const extension = await this.ask(
      request.queryExtension,
      0,
      Buffer.concat([u16(name.length, 0), padded(name)]),
    );
    const [isThere, opcode] = [extension.readUInt8(8) === 1, extension.readUInt8(9)];
    // A zeroed reply also counts as a missing extension.
    if (!isThere) return [];
    const getMonitors = 42;
    const reply = await this.ask(opcode, getMonitors, u32(this.root, 1));
    const monitors: Rectangle[] = [];
    // A monitor takes 24 bytes plus 4 for each of its outputs. With one output, the record at 32
    // is followed by the next at 60.
    for (let at = 32; at + 24 <= reply.length; at += 24 + 4 * reply.readUInt16LE(at + 6)) {
      const place = { x: reply.readInt16LE(at + 8), y: reply.readInt16LE(at + 10) };
      const monitor = { ...place, width: reply.readUInt16LE(at + 12), height: reply.readUInt16LE(at + 14) };
      if (reply.readUInt8(at + 4) === 1) monitors.unshift(monitor);
      else monitors.push(monitor);
    }
    return monitors;
  }

  private watch(window: number, mask: number): void {
    // The mask replaces this client's earlier one for the window, so `watchProperties` on the root
    // would end the notices of new windows.
    const eventMaskBit = 1 << 11;
    this.send(request.changeAttributes, 0, u32(window, eventMaskBit, mask));
  }

  private ask(opcode: number, detail: number, body: Buffer): Promise<Buffer> {
    return new Promise((resolve) => {
      this.replies.set(this.send(opcode, detail, body), resolve);
    });
  }

  private send(opcode: number, detail: number, body: Buffer): number {
    const head = Buffer.from([opcode, detail, 0, 0]);
    // The length counts units of four bytes including this header: a body of 24 bytes gives 7.
    // Bodies must therefore be padded beforehand.
    head.writeUInt16LE(1 + body.length / 4, 2);
    this.socket.write(Buffer.concat([head, body]));
    // Replies carry only 16 bits of the number, so 65,535 is followed by 0 here as well.
    this.sequence = (this.sequence + 1) & 0xffff;
    return this.sequence;
  }

  private read(chunk: Buffer): void {
    this.unread = Buffer.concat([this.unread, chunk]);
    // A chunk may hold several messages or part of one; an incomplete rest waits in `unread`. Only
    // replies can be longer than 32 bytes.
    while (this.unread.length >= 32) {
      const isReply = this.unread.readUInt8(0) === replyKind;
      const size = 32 + (isReply ? this.unread.readUInt32LE(4) * 4 : 0);
      if (this.unread.length < size) return;
      const message = this.unread.subarray(0, size);
      this.unread = this.unread.subarray(size);
      this.receive(message);
    }
  }

  private receive(message: Buffer): void {
    // The top bit marks events that another client sent, which are handled like the display's own.
    const kind = message.readUInt8(0) & 0x7f;
    const sequence = message.readUInt16LE(2);
    if (kind === notice.createNotify) {
      const isMenu = message.readUInt8(22) === 1;
      if (!isMenu) this.emit('windowCreated', message.readUInt32LE(8));
    } else if (kind === notice.propertyNotify) {
      this.emit('propertyChanged', message.readUInt32LE(4), message.readUInt32LE(8));
    } else if (kind === replyKind) {
      this.replies.get(sequence)?.(message);
      this.replies.delete(sequence);
    } else if (kind === 0) {
      // The window is gone; the pending request resolves as empty.
      this.replies.get(sequence)?.(Buffer.alloc(32));
      this.replies.delete(sequence);
    }
  }
}

const cookieName = 'MIT-MAGIC-COOKIE-1';

/** Performs the connection handshake, and resolves to `open` applied to the root window. */
function greet<Opened>(
  socket: Socket,
  display: string,
  open: (root: number, rest: Buffer) => Opened,
): Promise<Opened> {
  // Without a cookie, the name and data go out empty, and the display decides whether to accept
  // that.
  const cookie = displayCookie(display);
  const name = Buffer.from(cookie ? cookieName : '');
  const head = Buffer.from([0x6c, 0]);
  const lengths = u16(11, 0, name.length, cookie?.length ?? 0, 0);
  socket.write(Buffer.concat([head, lengths, padded(name), padded(cookie ?? Buffer.alloc(0))]));
  return new Promise((resolve, reject) => {
    let answer = Buffer.alloc(0);
    const read = (chunk: Buffer) => {
      answer = Buffer.concat([answer, chunk]);
      if (answer.length < 8) return;
      const size = 8 + answer.readUInt16LE(6) * 4;
      if (answer.length < size) return;
      // Removed before `open` runs, so that from here on only the connection's own listener reads
      // the socket.
      socket.off('data', read);
      if (answer.readUInt8(0) !== 1) {
        reject(new Error('The display lets nobody in'));
        return;
      }
      const vendorLength = answer.readUInt16LE(24);
      const formats = answer.readUInt8(29);
      // The root window's id opens the first screen's record, after the padded vendor name and the
      // formats. A name of 21 bytes and 7 formats give 40 + 24 + 56 = 120.
      const firstScreen = 40 + Math.ceil(vendorLength / 4) * 4 + formats * 8;
      resolve(open(answer.readUInt32LE(firstScreen), answer.subarray(size)));
    };
    socket.on('data', read);
    socket.on('error', reject);
    // Once the promise is settled, this has no effect.
    socket.on('close', () => reject(new Error('The display closed the connection')));
  });
}

/** The display's authorisation cookie, from the session's Xauthority file. */
function displayCookie(display: string): Buffer | null {
  let list: Buffer;
  try {
    list = readFileSync(process.env.XAUTHORITY ?? join(homedir(), '.Xauthority'));
  } catch {
    return null;
  }
  // Each entry starts with a two-byte field that is skipped, here for the first and by the loop's
  // step for the others.
  for (let at = 2; at < list.length; at += 2) {
    const [host, number, name, data] = [0, 1, 2, 3].map(() => {
      // Lengths in this file are big-endian, unlike those sent to the display.
      const length = list.readUInt16BE(at);
      at += 2 + length;
      return list.subarray(at - length, at);
    });
    // An empty number or host in an entry matches every display or host.
    const forDisplay = number?.length === 0 || number?.toString() === display;
    const forHost = host?.length === 0 || host?.toString() === hostname();
    if (forDisplay && forHost && name?.toString() === cookieName && data) return data;
  }
  return null;
}

function u16(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 2);
  for (const [index, value] of values.entries()) buffer.writeUInt16LE(value, index * 2);
  return buffer;
}

function u32(...values: number[]): Buffer {
  const buffer = Buffer.alloc(values.length * 4);
  // The shift turns negative numbers into their unsigned form, which the write requires: -1
  // becomes 4,294,967,295.
  for (const [index, value] of values.entries()) buffer.writeUInt32LE(value >>> 0, index * 4);
  return buffer;
}

function padded(bytes: Buffer): Buffer {
  // Five bytes get three zeros; the outer remainder keeps eight bytes from getting four more.
  return Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4)]);
}
