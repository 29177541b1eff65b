/*
 * Takes a page's call through three steps: it puts the arguments back together, runs the named
 * handler and sends the outcome as a script that calls `answer`, `longAnswer` or `refuse` with the
 * call's id. Bytes travel outside the message in both directions, mostly through the shared
 * `ByteExchange`. A handler must be registered before its first call arrives, or that call is
 * refused.
 */
import type { CallSender, Calls } from '../Desktop';
import type { ChromiumWindow } from '../windows/ChromiumWindow';
import type { ScriptContext } from '../windows/PageFrames';
import type { ByteExchange } from './ByteExchange';
import { extractBytes, withBytes } from './extractBytes';
import type { PageMessage, Place } from './messages';

type Handler = (sender: CallSender, ...args: unknown[]) => unknown;
type Call = Extract<PageMessage, { kind: 'call' }>;

/** The page parses a message as a script and blocks meanwhile, so it fetches longer replies instead. */
const longestText = 1 << 16;

const isBytes = (value: object): value is Uint8Array => value instanceof Uint8Array;

/** Dispatches the calls of pages to their handlers, with the sender, and returns the replies. */
export class PageCalls implements Calls {
  private readonly handlers = new Map<string, Handler>();
  private readonly bytes: ByteExchange;
  /**
   * Calls whose handlers get the path of a picked file in place of its bytes.
   */
  private readonly pathCalls: Set<string>;

  constructor(bytes: ByteExchange, pathCalls: string[]) {
    this.bytes = bytes;
    this.pathCalls = new Set(pathCalls);
  }

  handle(name: string, handler: Handler): void {
    if (this.handlers.has(name)) throw new Error(`The call ${name} has two handlers`);
    this.handlers.set(name, handler);
  }

  async receive(window: ChromiumWindow, context: ScriptContext, call: Call): Promise<void> {
    const { page } = window;
    const { frame } = context;
    try {
      const handler = this.handlers.get(call.name);
      if (!handler) throw new Error(`Nothing answers the call ${call.name}`);
      const sender: CallSender = {
        page,
        frame,
        // A getter, so a handler that reads it after an `await` sees null if the window has closed
        // since.
        get window() {
          return window.closed ? null : window;
        },
      };
      const args = call.bytes || call.missing ? await this.arguments(window, context, call) : call.args;
      page.tell(context, this.answer(call.id, await handler(sender, ...args)));
    } catch (error) {
      // Failures in the lookup, the arguments, the handler or the encoding of its reply all end
      // here, so the page gets a refusal instead of waiting on.
      const message = error instanceof Error ? error.message : String(error);
      page.tell(context, `refuse(${call.id},${JSON.stringify(message)})`);
    }
  }

  private async arguments(window: ChromiumWindow, context: ScriptContext, call: Call): Promise<unknown[]> {
    const found = await Promise.all(
      (call.bytes ?? []).map(async ([path, id]) => ({
        path,
        bytes: this.pathCalls.has(call.name)
          ? await window.page.pickedPath(context, id)
          : await this.bytes.receive(id),
      })),
    );
    const args = withBytes(call.args, found) as unknown[];
    // JSON has no `undefined`, so the message lists those positions and they are restored here.
    for (const index of call.missing ?? []) args[index] = undefined;
    return args;
  }

  private answer(id: number, reply: unknown): string {
    // `JSON.stringify(undefined)` gives no text, and reading its length below would throw.
    if (reply === undefined) return `answer(${id})`;
    const { value, found } = extractBytes(reply, isBytes);
    const text = JSON.stringify(value);
    const places = found.map(({ path, bytes }): Place => [path, this.bytes.offer(bytes)]);
    const bytes = places.length > 0 ? `,${JSON.stringify(places)}` : '';
    // The length is that of the JSON text, so 65,536 characters still go inline and one more is
    // fetched. The second `JSON.stringify` turns that text into a string literal for the script.
    return text.length > longestText
      ? `longAnswer(${id},${JSON.stringify(this.bytes.offer(Buffer.from(text)))}${bytes})`
      : `answer(${id},${JSON.stringify(text)}${bytes})`;
  }
}
