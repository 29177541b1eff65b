/*
 * Builds the object through which page scripts call the shell and subscribe to its events. A call
 * gets a number, sends its arguments as a message and waits in `callers` until an answer or
 * refusal with that number settles its promise. Binary data travels beside the messages by
 * `fetch`, under random ids that the messages mention. Events go to the callbacks registered under
 * their name.
 */
import { extractBytes, withBytes } from '../calls/extractBytes';
import type { CallTable, PageSetup, Place } from '../calls/messages';
import type { Line } from './openHostChannel';
import type { PageMenu } from './PageMenu';

interface Caller {
  resolve(reply: unknown): void;
  reject(error: Error): void;
}

type Bytes = Blob | ArrayBuffer | ArrayBufferView<ArrayBuffer>;

function isBytes(value: object): value is Bytes {
  return value instanceof Blob || value instanceof ArrayBuffer || ArrayBuffer.isView(value);
}

/** Publishes the bridge object in the page. */
export function publishObject({ object, bytesPath, frameless }: PageSetup, line: Line, menu: PageMenu): void {
  const callers = new Map<number, Caller>();
  const listeners = new Map<string, Set<{ callback: (payload: unknown) => void }>>();
  const picked = new Map<string, File>();
  const pathCalls = new Set(object.pathCalls);
  // Keeps the `fetch` of this moment, so a page that replaces the global one later does not affect
  // calls.
  const fetchBytes = fetch.bind(globalThis);
  // Reads long texts in half the time that a reply's own `json` takes.
  const decoder = new TextDecoder();
  let lastId = 0;

  function call(name: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const { value, found } = extractBytes(args, isBytes);
      lastId += 1;
      const id = lastId;
      const bytes = found.map(({ path, bytes }): Place => {
        const place: Place = [path, crypto.randomUUID()];
        // A file passed to a path call is not uploaded; it waits under its id until `pickedFile`
        // collects it. Other bytes are uploaded while the call is already on its way, and a failed
        // upload rejects the call.
        if (pathCalls.has(name) && bytes instanceof File) picked.set(place[1], bytes);
        else fetchBytes(bytesPath + place[1], { method: 'PUT', body: bytes }).catch(reject);
        return place;
      });
      // JSON turns undefined array items into null, so their positions are sent too: the arguments
      // (1, undefined) give `missing` as [1].
      const missing = args.flatMap((argument, index) => (argument === undefined ? [index] : []));
      callers.set(id, { resolve, reject });
      line.tell({
        kind: 'call',
        id,
        name,
        args: value as unknown[],
        ...(bytes.length > 0 && { bytes }),
        ...(missing.length > 0 && { missing }),
      });
    });
  }

  // Removes the caller as it is looked up, so a call is settled by one reply at most and a second
  // reply with the same id finds nobody.
  function take(id: number): Caller | undefined {
    const caller = callers.get(id);
    callers.delete(id);
    return caller;
  }

  async function fetchOnce(id: string): Promise<Response> {
    const reply = await fetchBytes(bytesPath + id);
    if (!reply.ok) throw new Error('The bytes of the answer are gone');
    return reply;
  }

  const fetched = async ([path, id]: Place) => ({
    path,
    bytes: new Uint8Array(await (await fetchOnce(id)).arrayBuffer()),
  });

  /** The complete reply, once its bytes have been fetched. */
  const whole = async (reply: unknown, bytes: Place[]) =>
    withBytes(reply, await Promise.all(bytes.map(fetched)));

  line.listen({
    answer(id, text, bytes) {
      const caller = take(id);
      const reply = text === undefined ? undefined : JSON.parse(text);
      if (bytes) whole(reply, bytes).then(caller?.resolve, caller?.reject);
      else caller?.resolve(reply);
    },
    // The text of this reply is itself fetched by id, and only after parsing it are the bytes put
    // in. A failure at any step rejects the call.
    longAnswer(id, textId, bytes = []) {
      const caller = take(id);
      fetchOnce(textId)
        .then(async (text) => whole(JSON.parse(decoder.decode(await text.arrayBuffer())), bytes))
        .then(caller?.resolve, caller?.reject);
    },
    refuse: (id, message) => take(id)?.reject(new Error(message)),
    event(name, text) {
      const payload = JSON.parse(text);
      // Iterates over a copy, so callbacks that subscribe or unsubscribe meanwhile do not change
      // who gets this event. An error in one callback is reported and the others still run.
      for (const { callback } of [...(listeners.get(name) ?? [])]) {
        try {
          callback(payload);
        } catch (error) {
          reportError(error);
        }
      }
    },
    menu: (id, items) => menu.show(items, (entry) => line.tell({ kind: 'picked', menu: id, entry })),
    pickedFile(id) {
      const file = picked.get(id);
      picked.delete(id);
      return file;
    },
  });

  // An entry with a string as its `name` becomes a function; any other is a nested table. A nested
  // table may therefore have a member called "name", as that is an object.
  function members(table: CallTable): object {
    return Object.fromEntries(
      Object.entries(table).map(([member, entry]) => {
        const { name } = entry;
        return [
          member,
          typeof name === 'string' ? (...args: unknown[]) => call(name, args) : members(entry as CallTable),
        ];
      }),
    );
  }

  function subscribe(name: string) {
    return (callback: (payload: unknown) => void) => {
      // The wrapper gives each subscription its own identity: a callback registered twice runs
      // twice, and each returned function cancels just its own registration.
      const subscription = { callback };
      const subscribed = listeners.get(name) ?? new Set();
      listeners.set(name, subscribed.add(subscription));
      return () => void subscribed.delete(subscription);
    };
  }

  const events = Object.entries(object.events).map(([member, { name }]) => [member, subscribe(name)]);
  const published = {
    ...object.values,
    ...(object.frameValue && { [object.frameValue]: !frameless }),
    ...members(object.calls),
    ...Object.fromEntries(events),
  };
  Object.defineProperty(globalThis, object.name, { value: Object.freeze(published), enumerable: true });
}
