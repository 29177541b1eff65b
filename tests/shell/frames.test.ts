import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchShell, origin, type TestShell } from './launchShell';

let shell: TestShell;
beforeAll(async () => {
  shell = await launchShell();
});
afterAll(() => shell.close());

test('every navigation is told with its frame, also one inside a frame of another site', async () => {
  const site = createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    const moves = '<script>setTimeout(() => { location.href = "/second"; }, 300)</script>';
    response.end(request.url === '/first' ? moves : 'second');
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const { port } = site.address() as AddressInfo;
  await shell.run(({ window, kept }) => {
    const told: string[] = [];
    kept.told = told;
    const { page } = window;
    const name = (frame: unknown) => (frame === page.topFrame ? 'top' : 'inner');
    page.on('navigation-started', (frame) => told.push(`start ${name(frame)}`));
    page.on('in-page-navigation', (frame) => told.push(`within ${name(frame)}`));
  });
  const told = () => shell.run(({ kept }) => kept.told as string[]);
  await shell.page.evaluate((address) => {
    location.hash = 'part';
    const frame = document.createElement('iframe');
    frame.src = address;
    document.body.append(frame);
  }, `http://127.0.0.1:${port}/first`);
  await expect.poll(told).toEqual(['within top', 'start inner', 'start inner']);
  site.close();
});

test('a page loads nothing from an address that the program refuses, and everything else', async () => {
  const asked: unknown[] = [];
  const site = createServer(({ url }, response) => {
    asked.push(url);
    response.setHeader('access-control-allow-origin', '*').end('here');
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  const { port } = site.address() as AddressInfo;
  const careful = await launchShell({ refuses: 'refused' });
  const load = (path: string) =>
    careful.page.evaluate(
      (address) =>
        fetch(address).then(
          (reply) => reply.text(),
          () => 'failed',
        ),
      `http://127.0.0.1:${port}/${path}`,
    );
  expect([await load('refused'), await load('other')]).toEqual(['failed', 'here']);
  expect(asked).toEqual(['/other']);
  await careful.close();
  site.close();
});

test('a foreign document in place of the page can give the host no orders', async () => {
  await shell.run(({ desktop, kept }) => {
    kept.called = 0;
    desktop.calls.handle('who', () => {
      kept.called = (kept.called as number) + 1;
    });
  });
  // The page's script reports each focus, and this turns the report into a call.
  const forge = () => {
    Object.defineProperty(Object.prototype, 'toJSON', {
      configurable: true,
      value(this: { kind?: string }) {
        if (this.kind !== 'focus') return this;
        return { kind: 'call', id: 1, name: 'who', args: [] };
      },
    });
    dispatchEvent(new Event('focus'));
    Reflect.deleteProperty(Object.prototype, 'toJSON');
  };
  const called = () => shell.run(({ kept }) => kept.called);
  await shell.page.evaluate(forge);
  await expect.poll(called).toBe(1);

  const site = createServer(({ url }, response) => {
    // The page's script could ask it for stored values.
    response.setHeader('content-type', 'text/html').end(url === '/' ? 'foreign' : 'null');
  }).listen(0, '127.0.0.1');
  await once(site, 'listening');
  await shell.page.goto(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
  expect(await shell.page.evaluate(() => 'shell' in globalThis)).toBe(false);
  await shell.page.evaluate(forge);
  // Messages arrive in their order.
  await shell.page.goto(origin);
  await shell.page.evaluate(() => (globalThis as unknown as { shell: { echo(): unknown } }).shell.echo());
  expect(await called()).toBe(1);
  site.close();
});
