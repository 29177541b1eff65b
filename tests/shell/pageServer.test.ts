/*
 * Plays a development server with a hand-made web socket and checks that the shell shows its pages
 * under the shell's own origin. The server records the host and cookie headers it receives, which
 * shows what the shell passes on. It then goes away and returns on the same port, to show that a
 * load fails in between and works afterwards.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { launchShell, origin } from './launchShell';

test('pages of a development server keep their origin, with its web socket', async () => {
  const hosts: unknown[] = [];
  const server = createServer((request, response) => {
    hosts.push(request.headers.host, request.headers.cookie);
    response.setHeader('content-type', 'text/html').end(`<p>${request.url}</p>`);
  });
  server.on('upgrade', ({ headers }, socket) => {
    // The handshake of the protocol: the client's key and this fixed text are hashed with SHA-1
    // and sent back in base64. The browser refuses the connection if the result differs.
    const key = createHash('sha1').update(
      `${headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`,
    );
    const head = ['HTTP/1.1 101 Switching Protocols', 'Upgrade: websocket', 'Connection: Upgrade'];
    socket.write(`${head.join('\r\n')}\r\nSec-WebSocket-Accept: ${key.digest('base64')}\r\n\r\n`);
    // One unmasked frame: 0x81 marks a final text frame, and 2 is the length of 'hi' in bytes.
    const text = Buffer.from([0x81, 2, ...Buffer.from('hi')]);
    socket.end(text);
  });
  // Port 0 lets the system choose a free one, which is read once the server listens.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;

  const shell = await launchShell({ shell: { pages: { server: `http://127.0.0.1:${port}` } } });
  expect(shell.page.url()).toBe(origin);
  const heard = await shell.page.evaluate(async () => {
    const socket = new WebSocket('ws://shell.localhost/live');
    const message = await new Promise((resolve) => {
      socket.onmessage = ({ data }) => resolve(data);
    });
    return [message, document.body.textContent, typeof (globalThis as unknown as { shell: unknown }).shell];
  });
  expect(heard).toEqual(['hi', '/', 'object']);
  // The server learns nothing that would open the user's files to it.
  expect(hosts.slice(0, 2)).toEqual([`127.0.0.1:${port}`, undefined]);

  // Without it, a load fails as if the address were not there, and a later one works again.
  server.closeAllConnections();
  // The callback comes once the remaining connections have ended, so the next load can't be served
  // over an old one.
  await new Promise((resolve) => server.close(resolve));
  const load = () =>
    shell.run(({ window }, address) => window.page.load(address).catch(() => 'failed'), origin);
  expect(await load()).toBe('failed');
  // It has to be the same port, since the shell was given this address at its start.
  await once(server.listen(port, '127.0.0.1'), 'listening');
  expect(await load()).toBeUndefined();
  await shell.close();
  server.closeAllConnections();
  server.close();
});
