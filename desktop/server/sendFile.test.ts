/*
 * Tests how range headers are read, and that a reply already closed is left untouched.
 */
import { IncomingMessage, ServerResponse } from 'node:http';
import { Socket } from 'node:net';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { requestedRange, sendFile } from './sendFile';

// For "-10" the start is 100 - 10 = 90, and for "-500" it stops at 0. Several ranges at once do
// not match the pattern, so the whole file is meant.
test.each([
  [undefined, [0, 99]],
  ['bytes=0-', [0, 99]],
  ['bytes=10-19', [10, 19]],
  ['bytes=90-200', [90, 99]],
  ['bytes=-10', [90, 99]],
  ['bytes=-500', [0, 99]],
  ['bytes=100-', null],
  ['bytes=20-10', null],
  ['bytes=-', [0, 99]],
  ['bytes=0-1,5-6', [0, 99]],
])('of 100 bytes, %s asks for %j', (header, range) => {
  expect(requestedRange(header, 100)).toEqual(range);
});

test('a file is not opened for a request that was cancelled while it was prepared', async () => {
  const request = new IncomingMessage(new Socket());
  const response = new ServerResponse(request);
  response.destroy();
  await sendFile(request, response, fileURLToPath(import.meta.url));
  expect(response.headersSent).toBe(false);
});
