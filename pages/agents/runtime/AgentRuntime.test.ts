import { afterEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { ApiClient } from '../../api/ApiClient';
import { ACCOUNT_QUOTA_CHANGED_EVENT } from '../../api/quotaChange';
import { memoryStorage } from '../../api/testing/openTestPage';
import { agentRuntimeStream } from '../../api/transport/agentStream';
import { connectService } from '../../api/transport/ServiceConnection';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { openOrders } from '../../base/reportOrders';
import { enterSurroundings, surroundings } from '../../base/surroundings';
import { AgentRuntime } from './AgentRuntime';
import { pendingMessages } from './pendingMessages';

afterEach(() => {
  enterSurroundings();
  vi.unstubAllGlobals();
});

const SESSION = { access_token: 'token', actor_user_id: 7 };

interface Turn {
  turn_id: string;
  status: string;
  latest_seq: number;
  client_request_id?: string;
}

/** A signed-in page with one conversation. `stream` answers each message and each request for events. */
async function openAgent(
  stream: (path: string, signal: AbortSignal) => Promise<Response>,
  businessMode: BusinessMode = 'domestic',
) {
  const { after, randomUuid } = surroundings;
  const clock = { ahead: 0 };
  const now = () => Date.now() + clock.ahead;
  const storages = { storage: memoryStorage(), windowStorage: memoryStorage() };
  enterSurroundings({ now, after, randomUuid, events: new EventTarget(), ...storages });
  beginAccountScope(SESSION);
  const turns: Turn[] = [];
  const calls: string[] = [];
  const bodies: { client_request_id: string }[] = [];
  const api = {
    agentRuntimeJson: async (path: string) =>
      path.endsWith('/chat') ? { id: 'chat', turns } : { models: [], items: [{ id: 'chat', turns: [] }] },
    agentRuntimeStream(path: string, options: { body?: { client_request_id: string }; signal: AbortSignal }) {
      calls.push(path);
      if (options.body) bodies.push(options.body);
      return stream(path, options.signal);
    },
  };
  const agent = new AgentRuntime(api as unknown as ApiClient, SESSION, businessMode);
  agent.start();
  await expect.poll(() => agent.getState().activeId).toBe('chat');
  return { agent, api, turns, calls, bodies, clock, refresh: () => agent.setActiveId('chat') };
}

const neverEnding = (signal: AbortSignal) =>
  new Promise<Response>((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

test("a gateway's refusal proves nothing: the message stays until its turn is found", async () => {
  const { agent, turns, bodies, refresh } = await openAgent(async (path, signal) => {
    if (path.endsWith('/messages')) throw new ApiRequestError(403, '<html>Forbidden</html>');
    return neverEnding(signal);
  });
  expect(await agent.send('画一张海报')).toBe(false);
  await agent.send('画一张海报');
  expect([bodies.length, pendingMessages.read().length]).toEqual([1, 1]);
  expect(agent.getState().error.text).toBe('相同消息正在查询原请求，不会重复发送');
  turns.push({
    turn_id: 't',
    status: 'running',
    latest_seq: 1,
    client_request_id: bodies[0]?.client_request_id,
  });
  refresh();
  await expect.poll(() => pendingMessages.read()).toEqual([]);
  expect(agent.getState().arrived).toMatchObject({ text: '画一张海报' });
  expect(agent.getState().error.text).toBe('');
  agent.close();
});

test.each([
  ['the service refused', { status: 402, body: '{"detail":"主账号余额不足"}' }],
  ['never left', { status: 400, error: 'not-connected' }],
])('a message that %s may be sent again at once', async (_, answer) => {
  vi.stubGlobal('orvanta', {
    agentStreamStart: async () => ({ ok: false, contentType: 'application/json', ...answer }),
    agentStreamCancel: async () => ({ ok: true }),
    onAgentStream: () => () => {},
  });
  const { agent, bodies } = await openAgent((path, signal) =>
    agentRuntimeStream(connectService(), path, { body: {}, signal }),
  );
  expect(await agent.send('画一张海报')).toBe(false);
  expect(pendingMessages.read()).toEqual([]);
  await agent.send('画一张海报');
  expect(bodies).toHaveLength(2);
  agent.close();
});

test('a message without an answer frees the box once its turn is found, or once it can no longer arrive', async () => {
  const { agent, api, turns, bodies, clock, refresh } = await openAgent((_path, signal) =>
    neverEnding(signal),
  );
  const first = agent.send('第一条');
  await expect.poll(() => bodies).toHaveLength(1);
  turns.push({
    turn_id: 't',
    status: 'running',
    latest_seq: 0,
    client_request_id: bodies[0]?.client_request_id,
  });
  refresh();
  expect(await first).toBe(true);

  const second = agent.send('第二条');
  await expect.poll(() => bodies).toHaveLength(2);
  // The host may keep the connection for twenty minutes.
  clock.ahead = 20.5 * 60_000;
  const asked = vi.spyOn(api, 'agentRuntimeJson');
  refresh();
  await expect.poll(() => asked.mock.settledResults.length).toBe(1);
  await new Promise((done) => setTimeout(done));
  expect(pendingMessages.read()).toHaveLength(1);
  clock.ahead = 22 * 60_000;
  refresh();
  expect(await second).toBe(false);
  expect(pendingMessages.read()).toEqual([]);
  agent.close();
});

test('a reply that arrives after the computer has slept does not prove that a newer message is missing', async () => {
  const { agent, api, clock, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  void agent.send('一条');
  await expect.poll(() => pendingMessages.read()).toHaveLength(1);
  const { agentRuntimeJson } = api;
  api.agentRuntimeJson = async (path) => {
    clock.ahead = 10 * 60 * 60_000;
    return agentRuntimeJson(path);
  };
  refresh();
  await expect.poll(() => clock.ahead).toBeGreaterThan(0);
  await new Promise((done) => setTimeout(done));
  expect(pendingMessages.read()).toHaveLength(1);
  agent.close();
});

test('a question from before a message was sent does not prove that it is missing, whatever the clock says', async () => {
  const { agent, api, clock, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  const { agentRuntimeJson } = api;
  const answers: (() => void)[] = [];
  api.agentRuntimeJson = async (path) => {
    await new Promise<void>((resolve) => answers.push(resolve));
    return agentRuntimeJson(path);
  };
  refresh();
  await expect.poll(() => answers).toHaveLength(1);
  clock.ahead = -8 * 60 * 60_000;
  void agent.send('一条');
  await expect.poll(() => pendingMessages.read()).toHaveLength(1);
  answers[0]?.();
  await new Promise((done) => setTimeout(done));
  expect(pendingMessages.read()).toHaveLength(1);
  agent.close();
});

test('a stream that falls silent is opened again', async () => {
  const { agent, turns, calls, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  turns.push({ turn_id: 't', status: 'running', latest_seq: 3 });
  refresh();
  await expect.poll(() => calls).toHaveLength(1);
  refresh();
  await expect.poll(() => calls).toHaveLength(2);
  agent.close();
});

test('an ended turn is shown, however slowly its events arrive', async () => {
  let line: ReadableStreamDefaultController<Uint8Array> | undefined;
  const { agent, turns, calls, refresh } = await openAgent(async (_path, signal) => {
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        line = controller;
        signal.addEventListener('abort', () => controller.error(signal.reason));
      },
    });
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
  });
  const pause = () => new Promise((done) => setTimeout(done, 20));
  turns.push({ turn_id: 't', status: 'done', latest_seq: 3 });
  for (const [index, event] of ['message.started', 'message.delta', 'done'].entries()) {
    refresh();
    await pause();
    const text = `data: ${JSON.stringify({ event, turn_id: 't', seq: index + 1, message_id: 'm' })}\n\n`;
    line?.enqueue(new TextEncoder().encode(text));
    await pause();
  }
  line?.close();
  await expect.poll(() => agent.getState().turns.t?.messageId).toBe('m');
  expect(calls).toHaveLength(1);
  agent.close();
});

test('all turns of a long conversation are shown at once', async () => {
  let open = 0;
  let mostOpen = 0;
  const { agent, turns, refresh } = await openAgent(async (path) => {
    open += 1;
    mostOpen = Math.max(mostOpen, open);
    await new Promise((done) => setTimeout(done, 5));
    open -= 1;
    const turn_id = path.split('/')[4];
    const events = ['message.started', 'done'].map((event, index) => ({ event, turn_id, seq: index + 1 }));
    const text = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');
    return new Response(text, { headers: { 'content-type': 'text/event-stream' } });
  });
  for (let id = 1; id <= 20; id++) turns.push({ turn_id: `t${id}`, status: 'done', latest_seq: 2 });
  refresh();
  await expect.poll(() => Object.keys(agent.getState().turns).length, { timeout: 2_000 }).toBe(20);
  expect(mostOpen).toBe(8);
  agent.close();
});

test('a line that breaks after the end of the reply has interrupted nothing', async () => {
  const { agent, turns, refresh } = await openAgent(async () => {
    const text = `data: ${JSON.stringify({ event: 'done', turn_id: 't', seq: 1 })}\n\n`;
    const events = [new TextEncoder().encode(text)];
    const body = new ReadableStream<Uint8Array>({
      pull(controller) {
        const next = events.shift();
        if (next) controller.enqueue(next);
        else controller.error(new Error('network_error'));
      },
    });
    return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
  });
  turns.push({ turn_id: 't', status: 'running', latest_seq: 1 });
  refresh();
  await expect.poll(() => agent.getState().turns.t).toBeDefined();
  await new Promise((done) => setTimeout(done, 20));
  expect(agent.getState().error.text).toBe('');
  agent.close();
});

test('a lost poll leaves no message once the next one has arrived', async () => {
  const { agent, api, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  const { agentRuntimeJson } = api;
  api.agentRuntimeJson = () => Promise.reject(new Error('network_error'));
  refresh();
  await expect.poll(() => agent.getState().error.reason).toBe('offline');
  api.agentRuntimeJson = agentRuntimeJson;
  refresh();
  await expect.poll(() => agent.getState().error.text).toBe('');
  agent.close();
});

test('a local step that could not be claimed at first leaves no message', async () => {
  vi.stubGlobal('navigator', { locks: { request: (_: string, run: () => unknown) => run() } });
  const { agent, api, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  const claim = { turn_id: 't', claim_token: 'c', deadline_at: '2999-01-01T00:00:00Z', skill: 'none' };
  const claims = [() => Promise.reject(new Error('network_error')), async () => claim];
  api.agentRuntimeJson = async (path: string) => {
    if (path.endsWith('/claim')) return claims.shift()?.() as never;
    return { id: 'chat', turns: [], pending_local_runs: [{ run_id: 'r' }] } as never;
  };
  refresh();
  await expect.poll(() => agent.getState().error.reason).toBe('offline');
  refresh();
  await expect.poll(() => agent.getState().error.text).toBe('');
  agent.close();
});

test('the message of a lost poll goes with the conversation that it was about', async () => {
  const { agent, api, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  api.agentRuntimeJson = () => Promise.reject(new Error('network_error'));
  refresh();
  await expect.poll(() => agent.getState().error.reason).toBe('offline');
  api.agentRuntimeJson = async () => ({ id: 'other', turns: [] });
  agent.setActiveId('other');
  await expect.poll(() => agent.getState().error.text).toBe('');
  agent.close();
});

test('one unusable event of an ended turn hides no other step', async () => {
  const events = [
    { event: 'tool.completed', call_id: 'first', tool: 'image_generate' },
    { event: 'tool.progress' },
    { event: 'tool.completed', call_id: 'second', tool: 'image_generate' },
    { event: 'done', reason: 'completed' },
  ].map((event, index) => ({ turn_id: 't', seq: index + 1, ...event }));
  const { agent, turns, refresh } = await openAgent(async (path) => {
    const seen = Number(path.split('after_seq=')[1]);
    const text = events.slice(seen).map((event) => `data: ${JSON.stringify(event)}\n\n`);
    return new Response(text.join(''), { headers: { 'content-type': 'text/event-stream' } });
  });
  turns.push({ turn_id: 't', status: 'done', latest_seq: 4 });
  await expect
    .poll(() => {
      refresh();
      return agent.getState().turns.t?.tools.map(({ callId }) => callId);
    })
    .toEqual(['first', 'second']);
  agent.close();
});

test('the balance is read again when a step ends, since what failed of its pictures is refunded', async () => {
  const event = { turn_id: 't', seq: 1, event: 'tool.completed', call_id: 'first', tool: 'image_generate' };
  const { agent, turns, refresh } = await openAgent(
    async () =>
      new Response(`data: ${JSON.stringify(event)}\n\n`, {
        headers: { 'content-type': 'text/event-stream' },
      }),
  );
  const onQuotaChanged = vi.fn();
  surroundings.events.addEventListener(ACCOUNT_QUOTA_CHANGED_EVENT, onQuotaChanged);
  turns.push({ turn_id: 't', status: 'running', latest_seq: 1 });
  refresh();
  await expect.poll(() => onQuotaChanged.mock.calls.length).toBeGreaterThan(0);
  agent.close();
});

test('a pending message is not sent again when it is found while the draft is being saved', async () => {
  const { now, after, randomUuid } = surroundings;
  const storages = { storage: memoryStorage(), windowStorage: memoryStorage() };
  enterSurroundings({ now, after, randomUuid, events: new EventTarget(), ...storages });
  beginAccountScope(SESSION);
  const sent: object[] = [];
  let isListed = false;
  const conversation = () => ({ id: 'chat', turns: isListed ? sent : [] });
  const api = {
    async agentRuntimeJson(path: string, { method }: { method?: string }) {
      if (method === 'PATCH') {
        isListed = true;
        agent.setActiveId('chat');
        await expect.poll(() => pendingMessages.read()).toEqual([]);
      }
      return path.endsWith('/chat') ? conversation() : { models: [], items: [conversation()] };
    },
    async agentRuntimeStream(_: string, { body }: { body: object }) {
      sent.push(body);
      throw new Error('The reply was lost');
    },
  };
  const agent = new AgentRuntime(api as unknown as ApiClient, SESSION, 'domestic');
  agent.start();
  await expect.poll(() => agent.getState().activeId).toBe('chat');

  await agent.send('画一张海报');
  agent.patch({ selectedAssetIds: [] });
  await agent.send('画一张海报');
  agent.close();

  expect(sent).toHaveLength(1);
});

test('pictures go to the folder of the page that sent the message, also when another page finds the turn', async () => {
  const { agent, api, turns, bodies } = await openAgent(
    (_path, signal) => neverEnding(signal),
    'crossBorder',
  );
  surroundings.storage.setItem('orvx.default.output.root.v1', '/out');
  void agent.send('画一张海报');
  await expect.poll(() => bodies).toHaveLength(1);
  agent.close();
  turns.push({
    turn_id: 't',
    status: 'running',
    latest_seq: 0,
    client_request_id: bodies[0]?.client_request_id,
  });
  const other = new AgentRuntime(api as unknown as ApiClient, SESSION, 'domestic');
  other.start();
  await expect.poll(() => pendingMessages.read()).toEqual([]);
  other.close();
  expect(surroundings.storage.getItem('orvx-agent-unsaved-v1:actor-7')).toContain('/out/cross_border/');
});

test('the sign-in screen is told of a message until its turn is over, by the pages of both markets once', async () => {
  const { agent, api, turns, bodies, refresh } = await openAgent(async (path, signal) => {
    if (path.endsWith('/messages')) return neverEnding(signal);
    const events = ['message.started', 'done'].map((event, index) => ({
      event,
      turn_id: 't',
      seq: index + 1,
    }));
    const text = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join('');
    return new Response(text, { headers: { 'content-type': 'text/event-stream' } });
  });
  const other = new AgentRuntime(api as unknown as ApiClient, SESSION, 'crossBorder');
  other.start();
  const open = () => [...openOrders().getState().values()];
  void agent.send('画一张海报');
  await expect.poll(open).toEqual([1]);
  turns.push({
    turn_id: 't',
    status: 'done',
    latest_seq: 2,
    client_request_id: bodies[0]?.client_request_id,
  });
  refresh();
  await expect.poll(open).toEqual([0]);
  void agent.send('再画一张');
  await expect.poll(open).toEqual([1]);
  // The next account's orders are counted in the same place.
  for (const page of [agent, other]) page.close();
  expect(open()).toEqual([0]);
});

test('a stored message that names no files blocks an equal one, and no other', async () => {
  const { agent, api, bodies, refresh } = await openAgent((_path, signal) => neverEnding(signal));
  const references = ['a', 'b'].map((id) => ({
    asset_id: id,
    kind: 'image',
    url: `https://files.test/${id}`,
  }));
  const context = { references };
  api.agentRuntimeJson = async () => ({ id: 'chat', turns: [], context }) as never;
  refresh();
  await expect.poll(() => agent.getState().conversations[0]?.assets.length).toBe(2);
  const settings = agent.getState().conversations[0]?.settings;
  const body = { text: '海报', client_request_id: 'm', references: references.slice(0, 1) };
  const stored = { ...body, context: { settings, instructions: '' } } as never;
  pendingMessages.put({ conversationId: 'chat', body: stored }, currentAccountScope());
  agent.patch({ selectedAssetIds: ['a'] });
  expect(await agent.send('海报')).toBe(false);
  expect(agent.getState().error.text).toBe('相同消息正在查询原请求，不会重复发送');
  agent.patch({ selectedAssetIds: ['b'] });
  void agent.send('海报');
  await expect.poll(() => bodies).toHaveLength(1);
  agent.close();
});

test.each([
  ['the new one', true],
  ['the old one, if it fails', false],
])('while a conversation is being created, none gets a message; then it is %s', async (_, succeeds) => {
  const { agent, api, bodies } = await openAgent((_path, signal) => neverEnding(signal));
  let answer = (_detail: object) => {};
  const { agentRuntimeJson } = api;
  api.agentRuntimeJson = ((path: string, { method }: { method?: string }) =>
    method === 'POST'
      ? new Promise((resolve, reject) => {
          answer = succeeds ? resolve : reject;
        })
      : agentRuntimeJson(path)) as never;
  const created = agent.create();
  expect(await agent.send('画一张海报')).toBe(false);
  expect(bodies).toEqual([]);
  expect(await agent.addFile(new File(['x'], '杯.png', { type: 'image/png' }), '')).toBe(false);
  answer({ id: 'new', turns: [] });
  expect(await created).toBe(succeeds);
  expect(agent.getState().activeId).toBe(succeeds ? 'new' : 'chat');
  if (succeeds) expect(agent.getState().error.text).toBe('对话正在打开，请稍后再添加素材');

  const another = agent.create();
  agent.setActiveId('chat');
  answer({ id: 'newer', turns: [] });
  await another;
  expect(agent.getState().activeId).toBe('chat');
  agent.close();
});

test('of two conversations that are being created, the later one is opened', async () => {
  const { agent, api } = await openAgent((_path, signal) => neverEnding(signal));
  const answers: ((detail: object) => void)[] = [];
  api.agentRuntimeJson = (() => new Promise((resolve) => answers.push(resolve))) as never;
  // The first visit creates an empty one, which may still be on its way when the canvas hands over its pictures.
  const created = [agent.create(), agent.create({ canvasId: 'c', assets: [], instruction: '' })];
  answers[0]?.({ id: 'empty', turns: [] });
  await created[0];
  answers[1]?.({ id: 'canvas', turns: [] });
  await created[1];
  expect(agent.getState().activeId).toBe('canvas');
  agent.close();
});
