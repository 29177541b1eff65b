import { createHash } from 'node:crypto';

// Node.js builds some web classes at many times a browser's cost, and every simulated call needs several of them.
// These replacements have the members that the client uses. The worker imports this file before any other.

class LightAbortSignal extends EventTarget {
  aborted = false;
  reason: unknown;

  throwIfAborted(): void {
    if (this.aborted) throw this.reason;
  }
}

class LightAbortController {
  readonly signal = new LightAbortSignal();

  abort(reason: unknown = new DOMException('This operation was aborted', 'AbortError')): void {
    if (this.signal.aborted) return;
    this.signal.aborted = true;
    this.signal.reason = reason;
    this.signal.dispatchEvent(new Event('abort'));
  }
}

class LightHeaders extends Map<string, string> {
  constructor(fields: Record<string, string> = {}) {
    super(Object.entries(fields));
  }

  override set(name: string, value: string): this {
    return super.set(name.toLowerCase(), value);
  }
}

/** The real digest runs in another thread, for which simulated time doesn't wait. */
const digest = async (_: unknown, bytes: ArrayBuffer) =>
  createHash('sha256').update(new Uint8Array(bytes)).digest();

Object.assign(crypto.subtle, { digest });
Object.assign(globalThis, { AbortController: LightAbortController, Headers: LightHeaders });
