/*
 * Walks one server through its states with requests that differ in path, cookie and host. The
 * order matters, because earlier requests change what later ones get.
 */
import { get } from 'node:http';
import { expect, test } from 'vitest';
import { PageServer } from './PageServer';

test('without the cookie only the first page is served, and only once', async () => {
  const server = new PageServer('pages.test');
  server.mount('/', { request: (_, response) => void response.end() });
  const port = await server.listen();
  // Requests are held until this call, so without it the first status would never arrive.
  server.open();
  const { name, value } = server.cookie;
  const status = (path: string, cookie = '', host = 'pages.test') =>
    new Promise((resolve, reject) => {
      get({ port, path, agent: false, headers: { host, cookie } }, (response) => {
        response.resume();
        resolve(response.statusCode);
      }).on('error', reject);
    });

  expect(await status('/', '', 'other.test')).toBe(403);
  expect(await status('/file')).toBe(307);
  // The two refusals before this did not use up the one request allowed without a cookie.
  expect(await status('/')).toBe(200);
  expect(await status('/')).toBe(307);
  expect(await status('/file', `${name}=${value}`)).toBe(200);
  // The browser has its cookie by now.
  expect(await status('/')).toBe(403);
  expect(await status('/file', `${name}=${value}x`)).toBe(403);
  expect(await status('/file', `${name}=${value}`, 'other.test')).toBe(403);
});
