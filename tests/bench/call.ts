/*
 * Compares the app's own page-to-host call with the barest round trip over the debugging protocol.
 * Both sides make the same number of calls, each awaited before the next, and both read the clock
 * inside the page. The bare side starts its own browser, speaks the protocol over two pipes and
 * answers each binding call with a tiny evaluation. `inTurn` receives the bare side first, as the
 * floor for the other.
 */
import { spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { Protocol } from 'devtools-protocol';
import { type Comparison, inTurn } from './inTurn';
import { bareBrowser, client, StartedWindow } from './startedWindow';

/** Calls one after another, each waiting for its answer, as a page makes them. */
const times = 2000;

/** The smallest call of a page with a checked sender, against a bare binding there and back. */
export async function compareCalls(): Promise<Comparison> {
  const bare = await openBareBinding();
  const window = await StartedWindow.open(client());
  const ours = () =>
    window.page.evaluate(async (times) => {
      const started = performance.now();
      for (let call = 0; call < times; call++) await orvanta.platformAccountSession.clear();
      return performance.now() - started;
    }, times);
  try {
    return await inTurn(10, bare.measure, ours);
  } finally {
    await window.close();
    bare.close();
  }
}

/** The least that the debugging protocol allows: a page calls, and the answer is an expression without content. */
async function openBareBinding(): Promise<{ measure(): Promise<number>; close(): void }> {
  const { program, args } = bareBrowser();
  // Descriptors 3 and 4 carry the protocol: commands are written to the first and answers read
  // from the second.
  const browser = spawn(program, args, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const commands = browser.stdio[3] as Writable;
  const answers = new Map<number, (result: never) => void>();
  let lastId = 0;
  let sessionId: string | undefined;
  const send = (method: string, params: object = {}) => {
    lastId += 1;
    // Each message ends with a NUL. `JSON.stringify` drops an undefined `sessionId`, so commands
    // go to the browser itself until a page is attached, and to that page afterwards.
    commands.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
    return lastId;
  };
  // The resolver is stored right after the write; an answer can only be read in a later turn of
  // the event loop, so it finds its entry.
  const ask = <Result>(method: string, params?: object) =>
    new Promise<Result>((resolve) => answers.set(send(method, params), resolve));

  let unread = '';
  (browser.stdio[4] as Readable).setEncoding('utf8').on('data', (text: string) => {
    // A chunk may end inside a message. The text `A\0B` yields `A` now and keeps `B` until the
    // rest arrives; a chunk ending in NUL keeps an empty string.
    const messages = (unread + text).split('\0');
    unread = messages.pop() ?? '';
    for (const message of messages) {
      const { id, method, result } = JSON.parse(message);
      // Sent without `ask`, as nobody waits for this evaluation: its own reply matches no stored
      // id and is dropped.
      if (method === 'Runtime.bindingCalled') send('Runtime.evaluate', { expression: 'answer()' });
      else answers.get(id)?.(result as never);
    }
  });

  let targetId: string | undefined;
  // The browser may answer before its first page exists, so this asks again until one is listed.
  while (!targetId) {
    const { targetInfos } = await ask<Protocol.Target.GetTargetsResponse>('Target.getTargets');
    targetId = targetInfos.find(({ type }) => type === 'page')?.targetId;
  }
  const attached = await ask<Protocol.Target.AttachToTargetResponse>('Target.attachToTarget', {
    targetId,
    flatten: true,
  });
  // From here on `send` addresses the page, which the `Runtime` commands below need.
  sessionId = attached.sessionId;
  await ask('Runtime.enable');
  await ask('Runtime.addBinding', { name: 'call' });
  // `answer` is replaced before each `call`, so the host's evaluation resolves exactly the promise
  // that the loop awaits.
  const expression = `(async () => {
    const started = performance.now();
    for (let count = 0; count < ${times}; count++) {
      await new Promise((resolve) => { globalThis.answer = resolve; call(''); });
    }
    return performance.now() - started;
  })()`;
  return {
    async measure() {
      // With `awaitPromise` the reply comes only after the whole loop, and `returnByValue` puts
      // the milliseconds themselves into it.
      const options = { expression, awaitPromise: true, returnByValue: true };
      return (await ask<Protocol.Runtime.EvaluateResponse>('Runtime.evaluate', options)).result.value;
    },
    close: () => browser.kill(),
  };
}
