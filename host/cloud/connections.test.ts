/*
 * Checks which way a call takes: to the development service by its name, through the proxy of the
 * environment, or directly. Real local servers and a test proxy show where a connection arrived,
 * and stubbed variables stand for the user's environment. The last test covers only how the
 * service's address is chosen.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { cloudApiBaseUrl } from './cloudApiBaseUrl';
import { openCloud } from './openCloud';
import { testServer, testService, useTestProxy } from './testing/testService';

const cloudOf = (developmentService: Parameters<typeof cloudApiBaseUrl>[1]) =>
  openCloud({ cloudApiBaseUrl: '', developmentService, isTrustedPage: () => true });

test('a development service is reached by its name and trusted for it alone', async () => {
  // Echoes the Host header, which shows that the request carries the service's name although it
  // goes to a local port.
  const service = await testService((request, response) => response.end(request.headers.host));
  const { fetch } = cloudOf(service);
  const ask = async (address: string) => (await fetch(address)).text();
  expect(await ask(`https://${service.name}/`)).toBe(service.name);
  // The same certificate at the same place, without the name or beside the mapped port.
  await expect(ask(`https://127.0.0.1:${service.port}/`)).rejects.toThrow();
  await expect(ask(`https://${service.name}:${service.port}/`)).rejects.toThrow();
  await expect(cloudOf(null).fetch(`https://${service.name}/`)).rejects.toThrow();

  const other = await testService((_request, response) => response.end('other'));
  // The name now leads to another server's port. The connection must fail, because only the first
  // service's certificate is trusted for that name.
  const { fetch: misled } = cloudOf({ ...service, port: other.port });
  await expect(misled(`https://${service.name}/`)).rejects.toThrow();
});

test('calls to the service go through the proxy of the environment, downloads from elsewhere never do', async () => {
  // The proxy refuses every request, so both calls fail in any case. What counts is the list in
  // `asked`.
  const { asked } = await useTestProxy((socket) => socket.end('HTTP/1.1 403 Forbidden\r\n\r\n'));
  // Must have no effect: only the proxy of `HTTPS_PROXY` may be asked.
  vi.stubEnv('HTTP_PROXY', '127.0.0.1:1');
  const { fetch, connections } = cloudOf(null);
  await expect(fetch('https://service.invalid/account')).rejects.toThrow();
  await expect(fetch('https://files.invalid/', { dispatcher: connections.publicOnly })).rejects.toThrow();
  expect(asked).toEqual(['service.invalid:443']);
});

test('a proxy that cannot be used does not keep the client from starting', async () => {
  // Registered before the variable is set, so it is restored even when the test fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('HTTPS_PROXY', 'socks5h://127.0.0.1:1080');
  const service = await testServer((_request, response) => response.end('here'));
  expect(await (await cloudOf(null).fetch(service)).text()).toBe('here');
});

test.each([
  ['https://api.example//', 'https://api.example'],
  [' ', 'https://own.test'],
  [undefined, 'https://own.test'],
])('the setting %j gives the address %s', (setting, address) => {
  const own = { name: 'own.test', port: 1, certificate: '', spkiHash: '', login: null };
  // A setting of one space is trimmed to nothing and falls back to `own`, of which only the name
  // is used. Without `own` the address is empty.
  expect(cloudApiBaseUrl({ ORVX_API_BASE_URL: setting }, own)).toBe(address);
  if (!setting?.trim()) expect(cloudApiBaseUrl({ ORVX_API_BASE_URL: setting }, null)).toBe('');
});
