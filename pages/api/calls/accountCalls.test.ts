import { afterEach, expect, test, vi } from 'vitest';
import { createApiClient } from '../ApiClient';
import { fakeService, SERVICE } from '../testing/fakeService';

afterEach(() => vi.unstubAllGlobals());

const client = createApiClient({ baseUrl: `${SERVICE}//`, accessToken: 'mine' });

test('signing in sends no older login, signing out the one it ends', async () => {
  const { sent } = fakeService({ 'POST /account/login': [200, { access_token: 'new' }] });
  await client.login({ username: 'a', password: 'b', device_id: 'c' });
  await client.logout('other');
  expect(sent.map(({ call, headers }) => [call, headers.authorization])).toEqual([
    ['POST /account/login', undefined],
    ['POST /account/logout', 'Bearer other'],
  ]);
});

test("a login reply without a token fails with the service's message", async () => {
  fakeService({ 'POST /account/login': [200, { success: false, message: '账号已停用' }] });
  await expect(client.login({ username: 'a', password: 'b', device_id: 'c' })).rejects.toThrow(
    '账号已停用。',
  );
});

test.each([
  ['a new sub-account', () => client.createSubaccount({} as never)],
  ["a sub-account's limit", () => client.updateSubaccount(1, {})],
  ['a deletion', () => client.deleteSubaccount(1)],
  ['a ticket', () => client.createTicket(ticket('字'))],
  ['a reply to a ticket', () => client.replyTicket(1, { content: '字', attachments: [] })],
  ['a list of tickets', () => client.listTickets()],
  ['the list of packages', () => client.fetchRechargePackages()],
  ['a check of the login', () => client.checkSession()],
  ["the account's permissions", () => client.fetchFeaturePermissions()],
  ['what image sets may be', () => client.getEcommerceSetCapabilities()],
  ['the choices for talking videos', () => client.getDigitalHumanOptions()],
  ['the price of a talking video', () => client.estimateDigitalHumanTask({})],
  ['a place for an upload', () => client.prepareUpload({} as never)],
  ['the end of an upload', () => client.completeUpload({} as never)],
  ['the deletion of a template', () => client.deleteTemplate('1')],
  ['the deletion of a canvas', () => client.deleteCanvas('1')],
  ['the list of its groups', () => client.listCanvasGroups('1')],
  [
    'the end of a connection',
    () => client.agentAccessJson('/client/agent-access/grants/1', { method: 'DELETE' }),
  ],
])('%s that is refused with status 200 fails, also beside or inside data', async (_, call) => {
  for (const reply of [
    { success: false, data: {} },
    { code: 200, data: { success: false } },
  ]) {
    fakeService(new Proxy({}, { get: () => [200, reply] }));
    await expect(call()).rejects.toMatchObject({ status: 200, payload: reply });
  }
});

test.each([404, 405, 501])(
  'a route missing with %i leads to the next, a refusal ends the search',
  async (missing) => {
    const { calls } = fakeService({
      'DELETE /account/subaccounts/a%2Fb': [missing, { detail: 'Not Found' }],
      'POST /account/subaccounts/a%2Fb/delete': [403, {}],
    });
    await expect(client.deleteSubaccount('a/b')).rejects.toThrow('请求被拒绝，请稍后重试');
    expect(calls()).toEqual(['DELETE /account/subaccounts/a%2Fb', 'POST /account/subaccounts/a%2Fb/delete']);
  },
);

test('when every route is missing, the last failure counts', async () => {
  const routes = ['notifications', 'announcements', 'system-notifications'].map(
    (name) => `GET /client/${name}`,
  );
  const { calls } = fakeService(Object.fromEntries(routes.map((route) => [route, [404, {}]])));
  await expect(client.fetchNotifications()).rejects.toMatchObject({ status: 404 });
  expect(calls()).toEqual(routes);
});

test('notifications are marked by their ids, or all of them', async () => {
  const { sent } = fakeService();
  await client.markNotificationsRead([' 7 ', 8]);
  await client.markNotificationsRead([' ']);
  expect(sent.map(({ body }) => body)).toEqual([{ notification_ids: ['7', '8'], ids: ['7', '8'] }, {}]);
});

test('the newest release is asked for by platform; a broken digest counts as none', async () => {
  fakeService({
    'GET /client/app/version?appName=kivo&platform=mac&currentVersion=2.2.037': [
      [200, { sha256: ` ${'A'.repeat(64)} ` }],
      [200, { sha256: 'a'.repeat(63) }],
    ],
  });
  expect((await client.checkAppVersion('2.2.037')).sha256).toBe('a'.repeat(64));
  expect((await client.checkAppVersion('2.2.037')).sha256).toBe('');
});

const ticket = (content: string) => ({ type: 'software_bug', title: 't', content, balance: 3 });

test('a ticket is truncated and has no billing fields', async () => {
  const { sent } = fakeService();
  await client.createTicket(ticket('字'.repeat(4500)));
  await client.createTicket(ticket('字'.repeat(4501)));
  expect(sent[0]?.body).toEqual({ type: 'software_bug', title: 't', content: '字'.repeat(4500) });
  expect(sent[1]?.body.content).toBe(`${'字'.repeat(4480)}\n\n[诊断内容过长，客户端已自动截断。]`);
});

test('a ticket is resent once, shorter, only when refused for its length', async () => {
  const tooLong = fakeService({ 'POST /client/tickets': [422, { detail: 'string_too_long' }] });
  await expect(client.createTicket(ticket('字'.repeat(3000)))).rejects.toThrow('工单内容过长');
  expect(tooLong.sent.map(({ body }) => body.content.length)).toEqual([3000, 2600]);
  const broken = fakeService({ 'POST /client/tickets': [500, {}] });
  await expect(client.createTicket(ticket('字'))).rejects.toMatchObject({ status: 500 });
  expect(broken.sent).toHaveLength(1);
});
