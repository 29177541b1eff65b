/*
 * Checks the download rules from the outside: which addresses count as private, how names and
 * redirects are held to them, and how retries, size limits and time limits end a download. The
 * tests build a dispatcher with openConnections, hand it to publicHttpAssets and fetch from small
 * local servers. A scripted name server replaces the system's DNS where the outcome depends on
 * what a name resolves to. Several tests count the requests that reach a server on the local
 * machine, because an error code alone would not show that no connection was made.
 */
import type { lookup } from 'node:dns';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import type { RequestListener, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { openConnections } from './connections';
import { isPrivateOrLocalIp, lookUpPublic } from './publicAddresses';
import { assertPublicHttpUrl, publicHttpAssets } from './publicHttpAsset';
import { testServer, testService } from './testing/testService';

/**
 * One attempt makes a transient failure show at once; the default of three would first pause 500
 * ms and then 1,000 ms. `expected` is 'any' because a download without it demands media, while
 * most bodies here are a few plain characters.
 */
const limits = { maxBytes: 1_000, timeoutMs: 5_000, attempts: 1, expected: 'any' } as const;

/** A name server whose answers for every name are given in order. */
const answering = (...answers: string[][]) =>
  ((_name: string, _options: object, callback: (error: null, addresses: object[]) => void) => {
    // The last answer stays and is repeated, so answering(a, b) gives a once and then b for every
    // later lookup. With no answers at all the list is empty, like a name without addresses.
    const addresses = answers.length > 1 ? answers.shift() : answers[0];
    callback(
      null,
      (addresses ?? []).map((address) => ({ address, family: address.includes(':') ? 6 : 4 })),
    );
  }) as unknown as typeof lookup;

/** Takes longer than a limit of 200 ms, but never pauses for so long. */
async function writeSteadily(response: ServerResponse): Promise<void> {
  // Eight parts with 50 ms after each take about 400 ms in total, yet no gap comes near 200 ms.
  for (let part = 0; part < 8; part += 1) {
    response.write('x');
    await wait(50);
  }
  response.end();
}

const assetsOf = async (answer: RequestListener) => {
  const service = await testService(answer);
  return { ...publicHttpAssets(openConnections(service).publicOnly), origin: `https://${service.name}` };
};

test.each([
  ['8.8.8.8', false],
  ['2606:4700::1111', false],
  ['::ffff:8.8.8.8', false],
  ['64:ff9b::808:808', false],
  ['127.0.0.1', true],
  ['0.0.0.0', true],
  ['10.1.2.3', true],
  ['172.16.0.1', true],
  ['192.168.1.1', true],
  ['100.64.0.1', true],
  ['198.18.0.1', true],
  ['::1', true],
  ['fe80::1', true],
  ['fd00::1', true],
  // The cloud metadata address, plain and as IPv4 embedded in IPv6.
  ['169.254.169.254', true],
  ['100.100.100.200', true],
  ['fd00:ec2::254', true],
  ['::ffff:169.254.169.254', true],
  ['::a9fe:a9fe', true],
  ['64:ff9b::a9fe:a9fe', true],
  ['2002:a9fe:a9fe::1', true],
  ['no address', true],
])('%s: private or local is %s', (address, isPrivate) => {
  expect(isPrivateOrLocalIp(address)).toBe(isPrivate);
});

test.each([
  ['https://cdn.test/a.png', '8.8.8.8', 'https://cdn.test/a.png'],
  ['http://[2606:4700::1111]/', '127.0.0.1', 'http://[2606:4700::1111]/'],
  ['https://cdn.test/a.png', '10.0.0.1', 'address_not_public'],
  ['http://0x7f.1/', '8.8.8.8', 'address_not_public'],
  ['http://[::1]/', '8.8.8.8', 'address_not_public'],
  ['file:///etc/passwd', '8.8.8.8', 'invalid_url'],
])('assertPublicHttpUrl of %s, with names resolving to %s, gives %s', async (address, resolved, expected) => {
  const outcome = assertPublicHttpUrl(address, answering([resolved]));
  // Success becomes the address and failure its error code, so one column of the table can state
  // either.
  expect(await outcome.then(String, ({ code }) => code)).toBe(expected);
});

test('local and private hosts are refused in every address form', async () => {
  let asked = 0;
  const { port } = new URL(
    await testServer((_request, response) => {
      asked++;
      response.end('secret');
    }),
  );
  const refused = async (host: string, ...answers: string[][]) => {
    const { publicOnly } = openConnections(null, answering(...answers));
    const { fetchPublicHttpAsset } = publicHttpAssets(publicOnly);
    await expect(fetchPublicHttpAsset(`http://${host}:${port}/`, limits)).rejects.toMatchObject({
      code: 'address_not_public',
    });
  };
  for (const host of ['127.0.0.1', '127.1', '2130706433', '0x7f000001', '0', '[::1]', '[::ffff:127.0.0.1]']) {
    await refused(host);
  }
  await refused('localhost', ['127.0.0.1']);
  await refused('mixed.example', ['127.0.0.1', '::1', '10.0.0.1', 'fd00::1']);
  // An empty answer leaves no address to connect to and gives the same code as a private one.
  await refused('unknown.example', []);
  expect(asked).toBe(0);
});

test("a name resolves only to public addresses and a local proxy's fake IPs", () => {
  const lookUp = lookUpPublic(answering(['8.8.8.8', '192.168.1.1', '198.18.0.7', 'fc00::7']));
  lookUp('mixed.example', { all: true }, (_error, addresses) => {
    expect(addresses).toMatchObject([{ address: '8.8.8.8' }, { address: '198.18.0.7' }]);
  });
  // The expectation sits in a callback. Without this count the test would also pass if the
  // callback never ran.
  expect.assertions(1);
});

test('DNS rebinding does not reach a private address', async () => {
  let asked = 0;
  const { port } = new URL(
    await testServer((_request, response) => {
      asked++;
      response.end();
    }),
  );
  // A public address with nothing on this port: only a second lookup could connect.
  const lookups = answering(['192.0.32.8'], ['127.0.0.1']);
  const { fetchPublicHttpAsset } = publicHttpAssets(openConnections(null, lookups).publicOnly);
  const url = `http://changing.example:${port}/`;
  // No code is expected here, since the network decides whether this attempt is refused or runs
  // into the 300 ms. It uses up the public answer, so the next fetch gets 127.0.0.1.
  await expect(fetchPublicHttpAsset(url, { ...limits, timeoutMs: 300 })).rejects.toThrow();
  await expect(fetchPublicHttpAsset(url, limits)).rejects.toMatchObject({ code: 'address_not_public' });
  expect(asked).toBe(0);
});

test("a caller's headers follow a redirect only within the first origin", async () => {
  const seen: unknown[] = [];
  // The handler reads `port` only once a request arrives, when it is already set. The explicit
  // type is needed because the variable is used inside its own initializer.
  const port: string = new URL(
    await testServer(({ url, headers }, response) => {
      seen.push(headers.authorization);
      const location = { '/a': '/b', '/b': `http://localhost:${port}/c` }[url ?? ''];
      response.writeHead(location ? 302 : 200, location ? { location } : {}).end();
    }),
  ).port;
  // These servers are on the loopback address, which `publicOnly` would refuse, so this test uses
  // the dispatcher without that rule.
  const { fetchPublicHttpAsset } = publicHttpAssets(openConnections(null).anywhere);
  await fetchPublicHttpAsset(`http://127.0.0.1:${port}/a`, {
    ...limits,
    headers: { authorization: 'Bearer t' },
  });
  // /a and /b share the origin 127.0.0.1. The step to /c changes the host to localhost, which is
  // another origin even on the same port, so the login is left out.
  expect(seen).toEqual(['Bearer t', 'Bearer t', undefined]);
});

test('each redirect is held to the same rules', async () => {
  let asked = 0;
  const inside = await testServer((_request, response) => {
    asked++;
    response.end();
  });
  const { fetchPublicHttpAsset, origin } = await assetsOf((request, response) => {
    const path = request.url ?? '';
    const targets: Record<string, string> = { '/inside': inside, '/file': 'file:///etc/passwd', '/a': 'b' };
    if (path === '/b') response.end('found');
    else response.writeHead(302, { location: targets[path] ?? path }).end();
  });
  const fetch = (path: string, more = {}) => fetchPublicHttpAsset(origin + path, { ...limits, ...more });
  await expect(fetch('/inside')).rejects.toMatchObject({ code: 'address_not_public' });
  // The scheme is checked before any connection is opened, so this code comes instead of
  // address_not_public.
  await expect(fetch('/inside', { httpsOnly: true })).rejects.toMatchObject({ code: 'https_required' });
  await expect(fetch('/file')).rejects.toMatchObject({ code: 'invalid_url' });
  // /round has no target and redirects to itself. Five redirects are followed by default, and the
  // sixth redirect reply ends the fetch.
  await expect(fetch('/round')).rejects.toMatchObject({ code: 'too_many_redirects' });
  // The location 'b' is relative and resolves against the current address to /b. One redirect is
  // exactly what `maxRedirects: 1` still allows.
  expect(Buffer.from((await fetch('/a', { maxRedirects: 1 })).bytes).toString()).toBe('found');
  expect(asked).toBe(0);
});

test('retries a transient failure, and aborts a download that is too large or too slow', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-download-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const target = join(folder, 'picture');
  // Counts only requests for paths without their own branch: the first gets a 503, the second
  // breaks off after 3 of 900 bytes, and later ones succeed.
  let tries = 0;
  const { downloadPublicHttpAssetToFile, origin } = await assetsOf((request, response) => {
    response.setHeader('content-type', 'image/png');
    if (request.url === '/slow') response.write('x');
    else if (request.url === '/steady') void writeSteadily(response);
    else if (request.url === '/announced') response.writeHead(200, { 'content-length': 1_001 }).write('x');
    else if (request.url === '/growing') response.end('x'.repeat(1_001));
    else if (++tries === 1) response.writeHead(503).end();
    else if (tries === 2)
      response.writeHead(200, { 'content-length': 900 }).write('cut', () => response.destroy());
    else response.end('0123456789abcdef-and-more');
  });
  const save = (path: string, more = {}, to = target) =>
    downloadPublicHttpAssetToFile(origin + path, to, { ...limits, ...more });

  const { contentType, bytes } = await save('/flaky', { attempts: 3 });
  expect(contentType).toBe('image/png');
  expect(Buffer.from(bytes).toString()).toMatch(/^0123456789abcdef/);
  // The file is opened afresh for each attempt, so the 'cut' of the broken one must not remain in
  // front.
  expect(await readFile(target, 'utf8')).toBe('0123456789abcdef-and-more');

  await expect(save('/announced')).rejects.toMatchObject({ code: 'asset_too_large' });
  await expect(save('/growing')).rejects.toMatchObject({ code: 'asset_too_large' });
  await expect(save('/slow', { timeoutMs: 100 })).rejects.toMatchObject({ code: 'download_timeout' });
  await expect(save('/steady', { timeoutMs: 200 })).rejects.toMatchObject({ code: 'download_timeout' });
  // The same reply that just failed now succeeds, because each part that arrives starts the 200 ms
  // again.
  await save('/steady', { timeoutMs: 200, isIdleTimeout: true });
  expect(await readFile(target, 'utf8')).toBe('xxxxxxxx');
  // The single byte of /slow renews the limit once; the silence after it still ends the download.
  await expect(save('/slow', { timeoutMs: 100, isIdleTimeout: true })).rejects.toMatchObject({
    code: 'download_timeout',
  });
  // Callers tell a full disk from a bad network by the system's own code.
  await expect(save('/fine', {}, folder)).rejects.toMatchObject({ code: 'EISDIR' });
});
