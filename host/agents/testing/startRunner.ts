/*
 * Builds the setting for tests that run the external agent handlers against a practice service. It
 * signs in twice, first as another account and then as the main one, and makes a folder grant
 * under each, so a test has both a valid grant and a foreign one. Then it starts the runner and
 * registers access for the same device name. The helpers it returns share the host and the current
 * token: a test offers a run through the control channel and waits until the service holds its
 * completion.
 */
import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { channels } from '../../../contracts/bridge/channels';
import { readDevelopmentService } from '../../cloud/developmentService';
import { testCloudHost } from '../../cloud/testing/testService';
import type { ExternalLocalRunCompletion } from '../ExternalLocalRun';
import { registerExternalAgentHandlers } from '../registerExternalAgentHandlers';

/**
 * `service` is passed on as JSON, so only its plain data reaches the host's configuration; `stop`
 * is called here directly.
 */
interface PracticeService {
  service: { login: object; stop(): Promise<unknown> };
  control(method: 'GET' | 'POST', path: string, body?: object): Promise<unknown>;
  scopes: string[];
}

/** A signed-in host with a granted folder, polling a practice service that holds a connection for every feature. */
export async function startRunner({ service, control, scopes }: PracticeService) {
  const host = testCloudHost(readDevelopmentService({ ORVX_DEV_SERVICE: JSON.stringify(service) }, false));
  registerExternalAgentHandlers(host, 20);
  // The host leaves its page while the service still answers, and only then does the service stop.
  onTestFinished(async () => {
    host.navigate('elsewhere');
    await service.stop();
  });
  let token = '';

  async function post(path: string, body: object | FormData) {
    // `Response` does the encoding: for a form it also makes the multipart boundary, which must be
    // read back from its headers. For JSON the type is set by hand, since a string body would be
    // labelled as plain text.
    const form = new Response(body instanceof FormData ? body : JSON.stringify(body));
    const type = body instanceof FormData ? String(form.headers.get('content-type')) : 'application/json';
    const headers = { authorization: `Bearer ${token}`, 'content-type': type };
    const reply = await host.cloud.fetch(host.cloud.cloudApiBaseUrl + path, {
      method: 'POST',
      headers,
      body: await form.arrayBuffer(),
    });
    // The cast names just the fields that callers read: the token after a login and the address
    // after an upload.
    return (await reply.json()) as { access_token: string; url: string };
  }

  async function signIn(username: string) {
    // The token is replaced before it is bound, so later posts and the host act for the same
    // account.
    token = (await post('/account/login', { ...service.login, username, device_id: 'd' })).access_token;
    await host.call(channels.platformAccountSession.bind, token);
  }

  async function grant(folder: string): Promise<string> {
    mkdirSync(folder, { recursive: true });
    // The folder dialog's answer has to be queued before the handler asks for it.
    host.desktop.answers.open.push([folder]);
    return (await host.call(channels.externalAgent.selectDirectory))?.id ?? '';
  }

  // Resolved because `withUnlinkedFile` refuses a path that differs from its real path, as one
  // below a linked temporary folder would.
  const root = realpathSync(join(host.userData, '..'));
  await signIn('other');
  const foreignGrant = await grant(join(root, 'foreign'));
  await signIn('main');
  const folder = join(root, 'granted');
  const directory_id = await grant(folder);
  await host.call(channels.externalAgent.start, 'device');
  await post('/client/agent-access/grants', {
    name: '助手',
    scopes,
    max_total_points: '20',
    expires_days: 7,
    device_id: 'device',
    directory_grant_ids: [directory_id],
  });

  // `name` joins both parts, so `canvas/export` gives the feature `canvas` and the operation
  // `export`. `more` is spread last and can replace any field, even the user name.
  async function offer(name: string, input: unknown, more: object = {}): Promise<string> {
    const [feature_key, operation] = name.split('/');
    const order = { username: 'main', feature_key, operation, input, ...more };
    return ((await control('POST', '/agent-access/local-runs', order)) as { id: string }).id;
  }

  const inspect = async (id: string) =>
    (await control('GET', `/agent-access/local-runs/${id}`)) as {
      claims: number;
      completion: (ExternalLocalRunCompletion & { result: Result }) | null;
    };

  /** Offers a run and waits for its completion. */
  async function run(name: string, input: unknown, more?: object) {
    const id = await offer(name, input, more);
    // A null completion keeps the wait going, and a failed run also ends it, so callers must look
    // at `status`.
    return vi.waitUntil(async () => (await inspect(id)).completion, { timeout: 60_000, interval: 50 });
  }

  async function publish(name: string, type: string, bytes: Uint8Array<ArrayBuffer>): Promise<string> {
    const form = new FormData();
    form.append('kind', type.split('/')[0] ?? '');
    form.append('file', new Blob([bytes], { type }), name);
    return (await post('/client/upload/file', form)).url;
  }

  return { host, root, folder, directory_id, foreignGrant, control, grant, offer, inspect, run, publish };
}

/**
 * Fields of several operations' results in one type. It is a cast without a check, so a test
 * should read only what its own operation returns.
 */
interface Result {
  relative_path: string;
  files: { relative_path: string }[];
  items: { id: string }[];
}
