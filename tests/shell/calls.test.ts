/*
 * Checks the object named shell that the desktop program gives its page, from both ends: handlers
 * are registered in the host through program.run, and code in the page calls them. Arguments go to
 * a handler, its answer or error comes back through a promise, and news goes the other way through
 * page.send. One program and one page serve all tests, so frames and subscribers added by one test
 * are still there for the next.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchShell, origin, type TestShell } from './launchShell';

declare const shell: {
  label: string;
  echo(...args: unknown[]): Promise<unknown>;
  who(): Promise<unknown>;
  group: { size(bytes: unknown): Promise<number>; path(file: File): Promise<string> };
  onNews(callback: (news: unknown) => void): () => void;
};

let program: TestShell;
beforeAll(async () => {
  program = await launchShell();
  await program.run(({ desktop }) => {
    desktop.calls.handle('who', ({ page, frame, window }) => ({
      address: frame.address,
      isTop: frame === page.topFrame,
      window: window?.id,
    }));
    // Sends back what it was given, so a test can see which path the page's side made of a File.
    desktop.calls.handle('path', (_sender, path) => path);
    desktop.calls.handle('size', (_sender, size) => {
      if (size === undefined) return undefined;
      throw new Error('磁盘已满');
    });
  });
});
afterAll(() => program.close());

/**
 * The function is sent to the page as text and cannot see variables of the test. A value from here
 * has to go through program.page.evaluate as an argument.
 */
const inPage = <Value>(code: () => Value | Promise<Value>) => program.page.evaluate(code);

test('the object is there before the first script of the page, and cannot be changed', async () => {
  expect(await inPage(() => (globalThis as unknown as { seenFirst: unknown }).seenFirst)).toMatchObject({
    label: '开发版',
    members: ['label', 'echo', 'who', 'group', 'onNews'],
  });
  const left = await inPage(() => {
    // Reflect reports a refusal by returning false, where a plain assignment or delete could throw
    // in strict code, so the label can still be read afterwards.
    Reflect.set(shell, 'label', 'other');
    Reflect.deleteProperty(globalThis, 'shell');
    return shell.label;
  });
  expect(left).toBe('开发版');
});

test.each([
  ['a short answer', 'here'],
  ['a long one, which takes another road', '很长'.repeat(50_000)],
])('values arrive as they were sent, with %s', async (_, ends) => {
  // Values that a text format can spoil: a line separator, a quote with a backslash, an object
  // without a prototype, and half a surrogate pair, which UTF-8 cannot express.
  const awkward = ['中文 😀 \u2028 "\\', null, { __proto__: null, deep: [1, 2.5, true] }, '\ud800'];
  expect(await program.page.evaluate((value) => shell.echo(value), awkward)).toEqual([awkward]);
  const reply = await program.page.evaluate(async (ends) => {
    const bytes = new Uint8Array([1, 2, 3]);
    const file = new Blob(['four']);
    const [first, absent, record] = (await shell.echo(bytes, undefined, { list: [file], ends })) as [
      Uint8Array,
      unknown,
      { list: [Uint8Array]; ends: string },
    ];
    return [
      first instanceof Uint8Array,
      [...first],
      absent,
      new TextDecoder().decode(record.list[0]),
      record.ends,
    ];
  }, ends);
  // An undefined among the arguments comes back as null, and a Blob inside a record comes back as
  // a Uint8Array.
  expect(reply).toEqual([true, [1, 2, 3], null, 'four', ends]);
});

test('a handler that throws rejects the call with its message; what is absent stays absent', async () => {
  expect(await inPage(() => shell.group.size(1).catch((error) => error.message))).toBe('磁盘已满');
  expect(await inPage(async () => (await shell.group.size(undefined)) === undefined)).toBe(true);
});

test('a call names its frame, with the address that the frame has by now', async () => {
  const answers = await inPage(async () => {
    const frame = document.createElement('iframe');
    frame.src = '/index.html?inner';
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    const inner = (frame.contentWindow as unknown as { shell: typeof shell }).shell;
    const before = await inner.who();
    // Changes the address without loading anything, so an address remembered from loading time
    // would be out of date: the last answer must end in moved#part.
    frame.contentWindow?.history.replaceState(null, '', '/moved#part');
    return [await shell.who(), before, await inner.who()];
  });
  expect(answers).toEqual([
    { address: origin, isTop: true, window: 1 },
    { address: `${origin}index.html?inner`, isTop: false, window: 1 },
    { address: `${origin}moved#part`, isTop: false, window: 1 },
  ]);
});

test('a frame of another origin is given nothing', async () => {
  const frame = await inPage(async () => {
    const frame = document.createElement('iframe');
    // Without allow-same-origin the frame gets an origin of its own, though its content comes from
    // this page.
    frame.sandbox.add('allow-scripts');
    frame.srcdoc = '<script>parent.postMessage(Object.keys(globalThis).join(), "*")</script>';
    // Listens before the frame is added, so its message cannot be missed.
    const told = new Promise<string>((resolve) => addEventListener('message', ({ data }) => resolve(data)));
    document.body.append(frame);
    return told;
  });
  expect(frame).not.toMatch(/\bshell/);
});

test('an event reaches each subscriber until it leaves', async () => {
  await inPage(() => {
    const heard: unknown[] = [];
    const hear = (news: unknown) => heard.push(news);
    const stop = shell.onNews(hear);
    shell.onNews(() => {
      throw new Error('One that fails keeps none from hearing');
    });
    // The same callback is subscribed a second time, behind one that throws, so the first piece of
    // news must be heard twice.
    shell.onNews(hear);
    Object.assign(globalThis, { heard, stop });
  });
  const heard = () => inPage(() => (globalThis as unknown as { heard: unknown[] }).heard);
  await program.run(({ window }) => window.page.send('news', { price: '一' }));
  await expect.poll(heard).toEqual([{ price: '一' }, { price: '一' }]);
  await inPage(() => {
    const { stop } = globalThis as unknown as { stop(): void };
    stop();
    // The second call must do nothing. If it took away the other subscription of the same
    // callback, the next news would not be heard at all.
    stop();
  });
  await program.run(({ window }) => window.page.send('news', 2));
  await expect.poll(heard).toEqual([{ price: '一' }, { price: '一' }, 2]);
});

test('a picked file arrives as its path, one made by the page has none', async () => {
  const file = join(program.userData, '视频 1.mp4');
  writeFileSync(file, 'x');
  await inPage(() => {
    document.body.insertAdjacentHTML('beforeend', '<input type="file">');
  });
  // Through the protocol, since a remote browser would be sent a copy without a path.
  const protocol = await program.page.context().newCDPSession(program.page);
  const { root } = await protocol.send('DOM.getDocument');
  const { nodeId } = await protocol.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' });
  await protocol.send('DOM.setFileInputFiles', { nodeId, files: [file] });
  const paths = await inPage(async () => {
    const [picked] = document.querySelector<HTMLInputElement>('input[type=file]')?.files ?? [];
    return [picked && (await shell.group.path(picked)), await shell.group.path(new File(['x'], 'made'))];
  });
  expect(paths).toEqual([file, '']);
});

test('100 MB go to the host and back unharmed', async () => {
  const answer = await inPage(async () => {
    const bytes = new Uint8Array(100 << 20);
    // getRandomValues fills at most 65,536 bytes a call, so the 104,857,600 bytes take 1,600
    // rounds.
    for (let at = 0; at < bytes.length; at += 65536) crypto.getRandomValues(bytes.subarray(at, at + 65536));
    const hash = async (data: BufferSource) =>
      new Uint8Array(await crypto.subtle.digest('SHA-256', data)).join();
    // Hashes are compared in the page, so the bytes themselves need not travel on to the test.
    const sent = await hash(bytes);
    const [reply] = (await shell.echo(new Blob([bytes]))) as [Uint8Array<ArrayBuffer>];
    return { same: sent === (await hash(reply)), length: reply.length };
  });
  expect(answer).toEqual({ same: true, length: 100 << 20 });
});
