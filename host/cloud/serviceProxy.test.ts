/*
 * Sends uploads and other calls through the proxy that is mounted on the page's own origin, with a
 * test service behind it. Node's fetch or a raw HTTP request plays the browser, and the service
 * echoes or counts what reaches it. The checks cover which headers pass in each direction, how a
 * redirect is handed back to the page, and how a broken connection or unsaved page storage is
 * reported. Bodies of 3,000,000 characters make sure that a reply can be due while the upload is
 * still under way.
 */
import { type RequestListener, request as send } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { describeHttpError } from '../../contracts/errors/describeHttpError';
import { codedError } from '../files/errorCode';
import { serviceProxyPath } from './serviceProxy';
import { testCloudHost, testServer, testService } from './testing/testService';

/** The page's own origin, with the proxy mounted. */
async function pageOrigin(service: Awaited<ReturnType<typeof testService>> | null) {
  // Hands every path to the proxy's handler without checking the prefix, so the tests must put
  // /dev-api/ in front themselves.
  const road = testCloudHost(service).desktop.paths.get(serviceProxyPath);
  return testServer((request, response) => road?.(request, response));
}

test('an upload reaches the service as the page sent it, and nothing else of the page does', async () => {
  const origin = await pageOrigin(
    await testService(async (request, response) => {
      const { authorization, cookie, origin: from } = request.headers;
      const body = await text(request);
      response.writeHead(201, { 'set-cookie': 'a=1', 'clear-site-data': '"storage"' });
      response.end(
        JSON.stringify({ url: request.url, authorization, cookie, from, length: body.length, body }),
      );
    }),
  );
  const form = new FormData();
  form.append('file', new Blob(['x'.repeat(300_000)]), '图.png');
  // Browsers don't let a page set cookie or origin, but Node's fetch does, so the test can add
  // what a browser would add.
  const headers = { authorization: 'Bearer t', cookie: 'shell=secret', origin };
  const reply = await fetch(`${origin}/dev-api/client/upload/file?kind=a`, {
    method: 'POST',
    headers,
    body: form,
  });
  expect(reply.status).toBe(201);
  expect(reply.headers.get('set-cookie')).toBeNull();
  expect(reply.headers.get('clear-site-data')).toBeNull();
  const { body, length, ...seen } = JSON.parse(await reply.text());
  // Absent headers vanish from the JSON, so this exact match proves that neither cookie nor origin
  // arrived. The path has lost /dev-api but kept its leading slash and its query.
  expect(seen).toEqual({ url: '/client/upload/file?kind=a', authorization: 'Bearer t' });
  // The multipart framing comes on top of the 300,000 characters of the file.
  expect(length).toBeGreaterThan(300_000);
  expect(body).toContain('filename="图.png"');
});

test.each([
  ['on the service', 'Bearer t'],
  ['elsewhere', undefined],
])('an upload follows a 307 to a place %s', async (place, authorization) => {
  const echo: RequestListener = async (request, response) => {
    const hasFile = (await text(request)).includes('x'.repeat(3_000_000));
    response.end(JSON.stringify({ hasFile, authorization: request.headers.authorization }));
  };
  // On the service the location is the relative /moved; elsewhere it is an absolute address on a
  // second server.
  const location = `${place === 'elsewhere' ? await testServer(echo) : ''}/moved`;
  const origin = await pageOrigin(
    await testService((request, response) => {
      if (request.url === '/moved') return echo(request, response);
      response.writeHead(307, { location }).end();
    }),
  );
  const body = new FormData();
  body.append('file', new Blob(['x'.repeat(3_000_000)]));
  // The proxy answers with a 307 to a path of its own, so fetch sends the whole form again through
  // the proxy. The authorization goes along only if the new place is still on the service.
  const reply = await fetch(`${origin}/dev-api/client/upload/file`, {
    method: 'POST',
    headers: { authorization: 'Bearer t' },
    body,
  });
  expect(await reply.json()).toEqual({ hasFile: true, authorization });
});

test.each(['cut off by the service', 'without a service'])(
  'a call %s is answered before it breaks, so that no browser sends it again',
  async (which) => {
    let received = 0;
    const service = await testService((request) => {
      received++;
      request.socket.destroy();
    });
    const origin = await pageOrigin(which.startsWith('cut') ? service : null);
    // Tells three endings apart: a complete reply, a reply that starts and then breaks, and a
    // connection that closes without any reply, which yields the error's message. Only the first
    // resolve counts, so a later error changes nothing.
    const outcome = await new Promise((resolve) => {
      const request = send(`${origin}/dev-api/client/upload/file`, { method: 'POST' }, (reply) => {
        text(reply).then(
          () => resolve('whole'),
          () => resolve(`${reply.statusCode}, then cut`),
        );
      });
      request.on('error', (error) => resolve(error.message));
      request.end('x'.repeat(3_000_000));
    });
    // The proxy announces one byte of content and never sends it, so reading the reply must fail
    // after the status has arrived.
    expect(outcome).toBe('502, then cut');
    // Without a service nothing is received, and with one the call arrives at most once.
    expect(received).toBeLessThanOrEqual(1);
  },
);

test('a paid request is not forwarded while page storage is unsaved', async () => {
  const received: unknown[] = [];
  const host = testCloudHost(
    await testService((request, response) => {
      received.push(request.method);
      response.end();
    }),
  );
  host.desktop.storage.saved = () => Promise.reject(codedError('ENOSPC', 'no space left on device'));
  const origin = await testServer((request, response) =>
    host.desktop.paths.get(serviceProxyPath)?.(request, response),
  );
  const address = `${origin}/dev-api/client/x`;
  const refused = await fetch(address, { method: 'POST', body: 'x'.repeat(3_000_000) });
  // A GET needs no flush. Its arrival shows that the proxy works and that only the POST was held
  // back.
  await fetch(address);
  expect(received).toEqual(['GET']);
  expect(describeHttpError(refused.status, await refused.json())).toBe('磁盘空间不足，请清理空间后重试。');
});
