import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createApiClient } from './ApiClient';

interface Sent {
  call: string;
  token: string | undefined;
  body: unknown;
}

let sent: Sent[];
/** Answers of the service by "METHOD path"; anything else succeeds. */
let answers: Record<string, { status: number; body: unknown }>;

beforeEach(() => {
  sent = [];
  answers = {};
  vi.stubGlobal('orvanta', {
    platform: 'darwin',
    async apiRequest(request: {
      url: string;
      method: string;
      headers: Record<string, string>;
      body?: string;
    }) {
      const call = `${request.method} ${request.url.replace('https://service.test', '')}`;
      sent.push({
        call,
        token: request.headers.authorization,
        body: request.body && JSON.parse(request.body),
      });
      const { status, body } = answers[call] ?? { status: 200, body: { success: true } };
      return { ok: status === 200, status, statusText: '', body: JSON.stringify(body) };
    },
  });
});
afterEach(() => vi.unstubAllGlobals());

const client = createApiClient({ baseUrl: 'https://service.test//', accessToken: 'mine' });
const calls = () => sent.map(({ call }) => call);

test('signing in sends no older login, signing out the one it ends', async () => {
  await client.login({ username: 'a', password: 'b', device_id: 'c' });
  await client.logout('other');
  expect(sent.map(({ call, token }) => [call, token])).toEqual([
    ['POST /account/login', undefined],
    ['POST /account/logout', 'Bearer other'],
  ]);
});

test('a missing route leads to the next, a refusal ends the search', async () => {
  answers['DELETE /account/subaccounts/a%2Fb'] = { status: 404, body: { detail: 'Not Found' } };
  answers['POST /account/subaccounts/a%2Fb/delete'] = { status: 403, body: {} };
  await expect(client.deleteSubaccount('a/b')).rejects.toThrow('请求被拒绝，请稍后重试');
  expect(calls()).toEqual(['DELETE /account/subaccounts/a%2Fb', 'POST /account/subaccounts/a%2Fb/delete']);
});

test('when every route is missing, the last failure counts', async () => {
  for (const path of ['notifications', 'announcements', 'system-notifications']) {
    answers[`GET /client/${path}`] = { status: 404, body: {} };
  }
  await expect(client.fetchNotifications()).rejects.toMatchObject({ status: 404 });
  expect(sent).toHaveLength(3);
});

test('notifications are marked by their ids, or all of them', async () => {
  await client.markNotificationsRead([' 7 ', 8]);
  await client.markNotificationsRead([' ']);
  expect(sent.map(({ body }) => body)).toEqual([{ notification_ids: ['7', '8'], ids: ['7', '8'] }, {}]);
});

test('the newest release is asked for by platform; a broken digest counts as none', async () => {
  const path = 'GET /client/app/version?appName=kivo&platform=mac&currentVersion=2.2.037';
  answers[path] = { status: 200, body: { sha256: ` ${'A'.repeat(64)} ` } };
  expect((await client.checkAppVersion('2.2.037')).sha256).toBe('a'.repeat(64));
  answers[path] = { status: 200, body: { sha256: 'a'.repeat(63) } };
  expect((await client.checkAppVersion('2.2.037')).sha256).toBe('');
});

const contents = () => sent.map(({ body }) => (body as { content: string }).content);
const ticket = (content: string) => ({ type: 'software_bug', title: 't', content, balance: 3 });

test('a ticket goes out cut to size, without anything about money', async () => {
  await client.createTicket(ticket('字'.repeat(4500)));
  await client.createTicket(ticket('字'.repeat(4501)));
  expect(sent[0]?.body).toEqual({ type: 'software_bug', title: 't', content: '字'.repeat(4500) });
  expect(contents()[1]).toBe(`${'字'.repeat(4480)}\n\n[诊断内容过长，客户端已自动截断。]`);
});

test('refused for its length, a ticket is sent once more and shorter; refused otherwise, never', async () => {
  answers['POST /client/tickets'] = { status: 422, body: { detail: 'string_too_long' } };
  await expect(client.createTicket(ticket('字'.repeat(3000)))).rejects.toThrow('工单内容过长');
  expect(contents()[1]).toHaveLength(2600);
  answers['POST /client/tickets'] = { status: 500, body: {} };
  await expect(client.createTicket(ticket('字'))).rejects.toMatchObject({ status: 500 });
  expect(sent).toHaveLength(3);
});
