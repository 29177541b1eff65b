/*
 * Drives the channel that sends one HTTP request for a page, through a test host and against local
 * servers that echo, stall, hang up or redirect. Calls resolve even when the request fails, so the
 * tests match on status, statusText and body instead of expecting a rejection. Two more witnesses
 * back this up: the list of requests a server saw, which shows resends, and the debug log in the
 * host's user data folder, which shows what was recorded and masked. Most tests build a host of
 * their own, so log lines and replaced functions don't carry over.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { describeHttpError } from '../../contracts/errors/describeHttpError';
import { wasNeverSent } from '../../contracts/errors/unknownOutcome';
import { codedError } from '../files/errorCode';
import { testCloudHost, testServer, testService, useTestProxy } from './testing/testService';

/**
 * A log that was never written reads as no lines, so a test can expect a length of 0. The filter
 * drops the empty piece after the last line break.
 */
const logOf = async (host: { userData: string }) => {
  const lines = await readFile(join(host.userData, 'api_debug_2_0_1.log'), 'utf8').catch(() => '');
  return lines.split('\n').filter(Boolean);
};

test('headers, text and bytes arrive as the page gave them, and a refusal is an answer', async () => {
  const host = testCloudHost();
  // Echoes the request as a JSON array. A header that is absent is undefined, which JSON turns
  // into null inside an array; the PUT below relies on that.
  const origin = await testServer(async (request, response) => {
    const { authorization, 'content-type': type } = request.headers;
    response.writeHead(request.url === '/refused' ? 403 : 200, 'Fine');
    response.end(JSON.stringify([request.method, authorization, type, await text(request)]));
  });
  const headers = { authorization: 'Bearer t', 'content-type': 'application/json' };

  const posted = await host.call(channels.apiRequest, {
    url: `${origin}/a`,
    method: 'POST',
    headers,
    body: '"中"',
  });
  expect(posted).toMatchObject({ ok: true, status: 200, statusText: 'Fine' });
  expect(JSON.parse(posted.body)).toEqual(['POST', 'Bearer t', 'application/json', '"中"']);

  // A view of 5 bytes from offset 2 of "xxbytesxx" is "bytes". Sending the underlying buffer
  // instead of the view would let the surrounding x's through. The buffer's own byteOffset is
  // added because Node may place small buffers inside a shared pool.
  const whole = Buffer.from('xxbytesxx');
  const body = new Uint8Array(whole.buffer, whole.byteOffset + 2, 5);
  const put = await host.call(channels.apiRequest, { url: `${origin}/b`, method: 'PUT', body, binary: true });
  expect(JSON.parse(put.body)).toEqual(['PUT', null, null, 'bytes']);

  // Without a method the request goes out as GET. The 403 keeps its status, unlike a failed
  // connection, which is reported as 0.
  const refused = await host.call(channels.apiRequest, { url: `${origin}/refused` });
  expect(refused).toMatchObject({ ok: false, status: 403 });
});

// The last column is the number of log lines. An address with a wrong protocol or a climbing path
// is answered before anything is logged; "no address" makes the URL parser throw, so it takes the
// path of a failed connection and is logged. The climbing path has to be checked in the raw text,
// since parsing already turns /products/batches/.. into /products/.
test.each([
  ['file:///etc/passwd', 'invalid-url', 'invalid_request_url', 0],
  ['http://127.0.0.1:1/products/batches/..', 'invalid-url', 'invalid_request_url', 0],
  ['no address', 'network-error', 'network_error', 1],
  ['http://127.0.0.1:1/closed?x=1', 'network-error', 'network_error', 1],
])('%s has no answer', async (url, statusText, detail, logged) => {
  const host = testCloudHost();
  const answer = await host.call(channels.apiRequest, { url });
  expect(answer).toEqual({ ok: false, status: 0, statusText, body: JSON.stringify({ detail }) });
  const lines = await logOf(host);
  expect(lines).toHaveLength(logged);
  // The pattern wants a slash after the port, so it catches a logged full address or query but
  // lets an error text name the bare host and port.
  expect(lines.join()).not.toMatch(/127\.0\.0\.1:1\/|x=1/);
});

test('the time limit covers the whole reply and has its own answer', async () => {
  const host = testCloudHost();
  // Sends the headers and one character, then never ends. A limit that stopped counting at the
  // headers would leave this call hanging.
  const origin = await testServer((_request, response) => void response.writeHead(200).write('{'));
  const answer = await host.call(channels.apiRequest, { url: origin, timeoutMs: 100 });
  const body = JSON.stringify({ detail: 'request_timeout_1200s' });
  expect(answer).toEqual({ ok: false, status: 408, statusText: 'request-timeout', body });
});

test('a reply that is packed a thousandfold is not unpacked without end', async () => {
  const host = testCloudHost();
  // 129 << 20 is 135,266,304 bytes of spaces, packed into a small fraction of that, so the size on
  // the wire gives no hint of the unpacked size. Level 1 keeps the packing quick.
  const bomb = gzipSync(Buffer.alloc(129 << 20, ' '), { level: 1 });
  const origin = await testServer((_request, response) =>
    response.writeHead(200, { 'content-encoding': 'gzip' }).end(bomb),
  );
  // The status 200 has already arrived here, but a body that can't be read to its end turns the
  // whole call into a network error.
  expect(await host.call(channels.apiRequest, { url: origin })).toMatchObject({
    statusText: 'network-error',
  });
});

test('a POST that is cut off after it was sent reaches the service once, also on a used connection', async () => {
  const host = testCloudHost();
  const seen: string[] = [];
  const origin = await testServer(async (request, response) => {
    seen.push(`${request.method} ${await text(request)}`);
    // The body has been read before the socket is destroyed, so the POST has certainly arrived
    // when the connection breaks.
    if (request.method === 'POST') request.socket.destroy();
    else response.end();
  });
  // This GET leaves an open connection behind for the POST to reuse. HTTP clients are most
  // inclined to resend when a reused connection breaks.
  await host.call(channels.apiRequest, { url: origin });
  const url = `${origin}/client/generation/submit`;
  const answer = await host.call(channels.apiRequest, { url, method: 'POST', body: '{"n":1}' });
  // Status 0 leaves the outcome open. A 400 with the code for "never sent" would be wrong here,
  // because the service did receive the request.
  expect(answer).toMatchObject({ status: 0, statusText: 'network-error' });
  // Gives a delayed resend time to arrive before the requests are counted.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(seen).toEqual(['GET ', 'POST {"n":1}']);
});

test('a paid request that finds no connection is refused, and needs no lookup', async () => {
  const host = testCloudHost();
  // The top-level domain .invalid is reserved and never resolves, so the attempt ends before there
  // is any connection.
  const url = 'https://service.invalid/client/generation/submit';
  const answer = await host.call(channels.apiRequest, { url, method: 'POST' });
  expect(answer.status).toBe(400);
  expect(wasNeverSent({ payload: JSON.parse(answer.body) })).toBe(true);
  // The same address with GET is no paid submit, so it keeps the plain network error with status
  // 0.
  expect(await host.call(channels.apiRequest, { url })).toMatchObject({ status: 0 });
});

// The proxy refuses the tunnel, says nothing, or grants it and closes before TLS is set up. In all
// three cases the request itself can't have left, since it would travel only inside the finished
// tunnel.
test.each(['HTTP/1.1 502 Bad Gateway\r\n\r\n', '', 'HTTP/1.1 200 OK\r\n\r\n'])(
  'a paid request whose proxy answers %j and hangs up needs no lookup either',
  async (answer) => {
    const { asked } = await useTestProxy((socket) => socket.end(answer));
    const url = 'https://service.invalid/client/generation/submit';
    const { body } = await testCloudHost().call(channels.apiRequest, { url, method: 'POST' });
    // A single entry also shows that the proxy is not asked a second time.
    expect(asked).toEqual(['service.invalid:443']);
    expect(wasNeverSent({ payload: JSON.parse(body) })).toBe(true);
  },
);

test('a certificate that is not trusted is named, and nothing was sent', async () => {
  const { port } = await testService(() => {});
  // The method decides here, not the path: an untrusted certificate is reported as "never sent"
  // for methods other than GET, HEAD and OPTIONS, before the check for paid paths is reached.
  const call = { url: `https://127.0.0.1:${port}/account/login`, method: 'POST' };
  const { status, body } = await testCloudHost().call(channels.apiRequest, call);
  expect(wasNeverSent({ payload: JSON.parse(body) })).toBe(true);
  expect(describeHttpError(status, JSON.parse(body))).toContain('证书不受信任');
});

test('of polls that bring the same reply, the log has the first', async () => {
  const host = testCloudHost();
  const replies = ['running', 'running', 'running', 'done'];
  const origin = await testServer((_request, response) => response.end(replies.shift()));
  const url = `${origin}/client/generation/tasks/1`;
  // Loops over a copy, because the server shifts the original with each reply. Looping over the
  // original would end after two calls: one reply is gone after the first, two after the second,
  // and index 2 is then past the end.
  for (const _ of [...replies]) await host.call(channels.apiRequest, { url });
  expect((await logOf(host)).map((line) => JSON.parse(line).response)).toEqual(['running', 'done']);
});

test('the log records the sign-in without password or token', async () => {
  const host = testCloudHost();
  // The quote and the backslash make the password look different once it is JSON-encoded, so
  // masking must find the encoded form as well. The digits stay the same under any such encoding,
  // which is why the last check searches for them alone.
  const [password, token] = ['p"ass\\word-4711', 'tok-0815/abc=='];
  // The token comes back twice, once as a field and once in JSON nested inside a string, where
  // field names alone can't reveal it.
  const reply = { code: 0, data: { access_token: token, again: JSON.stringify({ token }) } };
  const origin = await testServer((_request, response) => response.end(JSON.stringify(reply)));
  await host.call(channels.apiRequest, {
    url: `${origin}/account/login`,
    method: 'POST',
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ username: 'seller', password, device: { token } }),
  });

  const [line = ''] = await logOf(host);
  expect(JSON.parse(line)).toMatchObject({
    method: 'POST',
    path: '/account/login',
    status: 200,
    body: { username: 'seller' },
  });
  // The diagnostic log handed to the user is checked along with the file, since it must hide the
  // same values.
  const everything = line + (await host.call(channels.diagnosticLog));
  expect(everything).toContain('seller');
  expect(everything).not.toMatch(/4711|0815/);
});

test('nothing private reaches the log or a ticket, nested in a request or echoed by its reply', async () => {
  const host = testCloudHost();
  // Every private value carries its own number from 4711 to 4716, which makes a leak easy to trace
  // to its source.
  const [password, prompt] = ['p/"ss-4711', '一只 4712 杯子'];
  const message = JSON.stringify({ detail: `${password} is wrong for ${prompt}, login t-4713` });
  const escaped = message.replace(/[^ -~]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16)}`);
  const origin = await testServer((_request, response) => response.writeHead(422).end(escaped));
  const items = [{ prompt, source: 'https://a.example/4714?sign=1', role: 'product' }];
  await host.call(channels.apiRequest, {
    url: origin,
    method: 'POST',
    headers: { authorization: 'Bearer t-4713' },
    body: JSON.stringify({ password, api_key: 'k-4715', sms_code: 4716, items }),
  });
  const [line = ''] = await logOf(host);
  // Both texts parse as a single JSON object because this host has logged exactly one request.
  for (const logged of [line, await host.call(channels.diagnosticLog)]) {
    const { body, response } = JSON.parse(logged);
    // Compares the whole body, so an extra field would fail too. The prompt's length of 10 is 2
    // letters, a space, 4 digits, a space and 2 letters.
    expect(body).toEqual({
      password: '<redacted>',
      api_key: '<redacted>',
      sms_code: '<redacted>',
      items: [{ prompt_len: 10, source: '<url>', role: 'product' }],
    });
    // The reply is masked with values taken from the request: the password, the prompt, and the
    // token without its "Bearer " prefix.
    expect(response).toBe('{"detail":"<redacted> is wrong for <redacted>, login <redacted>"}');
  }
});

// The last column tells whether the redirect is followed. Submits are not, and neither is a client
// path nobody has listed, such as some-new-flow/order; quotes, estimates, uploads and the sign-in
// are.
test.each([
  ['/client/generation/submit', 302, false],
  ['/client/generation/white-bg/submit', 307, false],
  ['/client/generation-v2/submit', 308, false],
  ['/client/digital-human/tts/tasks', 307, false],
  ['/client/some-new-flow/order', 307, false],
  ['/client/generation/quote', 307, true],
  ['/client/digital-human/estimate', 307, true],
  ['/client/upload/complete', 307, true],
  ['/account/login', 307, true],
])('a POST to %s that is answered %i follows the redirect: %s', async (path, status, isFollowed) => {
  const seen: unknown[] = [];
  const origin = await testServer((request, response) => {
    seen.push(request.url);
    // Only the tested path redirects and everything else is a 404, so a final 404 proves that the
    // redirect was followed. Otherwise the 3xx status itself comes back and /moved is never
    // requested.
    response.writeHead(request.url === path ? status : 404, { location: '/moved' }).end('{}');
  });
  const answer = await testCloudHost().call(channels.apiRequest, {
    url: origin + path,
    method: 'POST',
    body: '{}',
  });
  expect([answer.status, seen]).toEqual(isFollowed ? [404, [path, '/moved']] : [status, [path]]);
});

// Takes more than five minutes: ORVX_LONG_TESTS=1 npx vitest run --project unit host/cloud/sendApiRequest
test.runIf(process.env.ORVX_LONG_TESTS)(
  'a picture that takes 310 seconds still arrives',
  { timeout: 330_000 },
  async () => {
    const host = testCloudHost();
    // Not even headers go out for 310 seconds, which is longer than the 300 seconds that undici
    // waits for them by default.
    const origin = await testServer((_request, response) => {
      setTimeout(() => response.end('{"done":true}'), 310_000);
    });
    const url = `${origin}/client/generation/multi-image`;
    const answer = await host.call(channels.apiRequest, { url, method: 'POST', body: '{}' });
    expect(answer).toMatchObject({ status: 200, body: '{"done":true}' });
  },
);

test('a paid request is sent only after page storage is flushed to disk', async () => {
  const host = testCloudHost();
  const steps: string[] = [];
  const url = await testServer((request, response) => {
    steps.push(`${request.method} arrived`);
    response.end();
  });
  host.desktop.storage.saved = async () => {
    // Puts the flush off by one turn of the event loop, so "saved" is not yet recorded when the
    // call to the flush returns its promise.
    await new Promise(setImmediate);
    steps.push('saved');
  };
  await host.call(channels.apiRequest, { url });
  // The lower-case method must count as a POST too, because fetch itself sends "post" as POST. The
  // GET before it goes out without a flush.
  await host.call(channels.apiRequest, { url, method: 'post' });
  expect(steps).toEqual(['GET arrived', 'saved', 'POST arrived']);

  host.desktop.storage.saved = async () => {
    throw codedError('ENOSPC', 'no space left on device');
  };
  const refused = await host.call(channels.apiRequest, { url, method: 'POST' });
  // Pages can rely on nothing having been sent.
  expect(refused).toMatchObject({ ok: false, status: 400 });
  expect(describeHttpError(refused.status, JSON.parse(refused.body))).toBe(
    '磁盘空间不足，请清理空间后重试。',
  );
  // Still the three steps from above: the failed flush added none, and the POST did not arrive.
  expect(steps).toHaveLength(3);
});
