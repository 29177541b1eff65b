import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchShell, type TestShell } from './launchShell';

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
