/*
 * Serves this test file through `FileSchemes` on a real local server and checks the status and the
 * sandbox header of the reply.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { FileSchemes } from './FileSchemes';

test('a served file is sandboxed, so that it cannot act as the pages', async () => {
  const schemes = new FileSchemes();
  schemes.serve('local', async () => fileURLToPath(import.meta.url));
  const server = createServer(schemes.handler.request).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const reply = await fetch(`http://127.0.0.1:${port}${FileSchemes.path}local%3A%2F%2Fa.html`);
  await reply.arrayBuffer();
  expect([reply.status, reply.headers.get('content-security-policy')]).toEqual([200, 'sandbox']);
});
