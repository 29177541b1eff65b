/*
 * Takes one user through sign-in, upload, download and a paid submission, with a test host and a
 * running practice service. The steps build on each other: the token from the login is bound to
 * the main window and then sent with the upload and the submission. The log is read last, when
 * every step has had its chance to leak something.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { startService } from '../../service/startService';
import { aPoster, plainClient } from '../../service/testing/plainClient';
import { readDevelopmentService } from './developmentService';
import { serviceProxyPath } from './serviceProxy';
import { testCloudHost, testServer } from './testing/testService';

test('from the sign-in to a result on the disk, with one charge and no secret in the log', async () => {
  const service = await startService();
  onTestFinished(() => service.stop());
  const { login } = service;
  // The host learns the service's address from the environment setting, as JSON text.
  const developmentService = readDevelopmentService({ ORVX_DEV_SERVICE: JSON.stringify(service) }, false);
  const host = testCloudHost(developmentService);
  const { cloud } = host;

  const call = async (path: string, body?: object, token = '') => {
    const { body: reply, status } = await host.call(channels.apiRequest, {
      url: cloud.cloudApiBaseUrl + path,
      method: body ? 'POST' : 'GET',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
    });
    // The body is parsed whatever the status, so a call that fails with status 0 must return JSON
    // too.
    return { status, reply: JSON.parse(reply) };
  };
  const { control } = plainClient(service);

  const { reply: account } = await call('/account/login', { ...login, device_id: 'd' });
  const token: string = account.access_token;
  expect(await host.call(channels.platformAccountSession.bind, token)).toEqual({ ok: true });
  // Binding asks the service whose token it is; that id must match the one from the login.
  expect(cloud.platformAccounts.snapshot(host.desktop.mainWindow.page)?.actorId).toBe(account.actor_user_id);

  const page = await testServer((request, response) => {
    // Passes each request to the handler that the host registered for the proxy path, so the
    // upload below goes through the host.
    host.desktop.paths.get(serviceProxyPath)?.(request, response);
  });
  const form = new FormData();
  const picture = await readFile('service/pictures/mug.webp');
  form.append('kind', 'product');
  form.append('file', new Blob([picture], { type: 'image/webp' }), '杯子.webp');
  const headers = { authorization: `Bearer ${token}` };
  // No content type is set here, because fetch must add the multipart boundary itself.
  const uploaded = await fetch(`${page}/dev-api/client/upload/file`, { method: 'POST', headers, body: form });
  const asset = (await uploaded.json()) as { url: string };
  const saved = await cloud.fetchPublicHttpAsset(asset.url, { maxBytes: 1e6, timeoutMs: 5_000 });
  expect(picture.equals(saved.bytes)).toBe(true);

  await control('POST', '/scenarios', { name: 'replyLost' });
  expect(await call('/client/generation-v2/submit', aPoster('lost'), token)).toMatchObject({ status: 0 });
  // The host saw no reply, yet the service accepted and charged once. A silent retry would raise
  // `received` above 1.
  expect(await control('GET', '/submissions/lost')).toMatchObject({ received: 1, accepted: 1, charges: [1] });

  const log = await readFile(join(host.userData, 'api_debug_2_0_1.log'), 'utf8');
  // Shows that the calls were logged at all; without this, an empty log would pass the checks for
  // secrets.
  expect(log).toContain('/account/login');
  expect(log).toContain('"path":"<host>/client/generation-v2/submit"');
  expect(log).not.toContain(token);
  expect(log).not.toContain(login.password);
});
