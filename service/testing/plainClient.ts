import { readFileSync } from 'node:fs';
import { Agent, buildConnector, fetch, type RequestInit } from 'undici';
import type { PracticeService } from '../startService';

/** Speaks to a practice service with plain https calls, the way a client without our code would. */
export function plainClient(service: PracticeService, username = service.login.username) {
  // Tests open hundreds of connections at once, also on busy machines.
  const connect = buildConnector({ ca: readFileSync(service.certificateFile), timeout: 60_000 });
  const dispatcher = new Agent({
    connect: (options, done) =>
      connect(
        { ...options, hostname: '127.0.0.1', port: String(service.port), servername: service.name },
        done,
      ),
  });
  let token = '';

  /** The path may also be a whole address from a reply. */
  const send = (path: string, init: RequestInit = {}) =>
    fetch(new URL(path, service.origin), { dispatcher, ...init });

  async function call(method: string, path: string, body?: unknown, headers: Record<string, string> = {}) {
    const reply = await send(path, {
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json', ...headers },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
    // biome-ignore lint/suspicious/noExplicitAny: replies are what the tests look at
    return { status: reply.status, body: (await reply.json()) as any };
  }

  return {
    send,
    call,
    /** The header for `send`, which sets none by itself. */
    authorization: () => `Bearer ${token}`,
    get: async (path: string) => (await call('GET', path)).body,
    post: async (path: string, body?: unknown) => (await call('POST', path, body)).body,
    async signIn() {
      const login = await call('POST', '/account/login', {
        username,
        password: service.login.password,
        device_id: 'orvx-test',
      });
      token = login.body.access_token;
      return login;
    },
    async control(method: string, path: string, body?: unknown) {
      const reply = await fetch(service.controlOrigin + path, {
        method,
        headers: body === undefined ? {} : { 'content-type': 'application/json' },
        ...(body === undefined ? {} : { body: JSON.stringify(body) }),
      });
      // biome-ignore lint/suspicious/noExplicitAny: replies are what the tests look at
      const answer = (await reply.json()) as any;
      if (!reply.ok) throw new Error(answer.message);
      return answer;
    },
  };
}

export type PlainClient = ReturnType<typeof plainClient>;

/** A poster request to image_gpt_2_5 as the wire carries it. */
export const aPoster = (clientRequestId: string, changes: Record<string, unknown> = {}) => ({
  model: 'image_gpt_2_5',
  business_mode: 'domestic',
  workspace: 'poster',
  client_request_id: clientRequestId,
  prompt: '夏日海边的保温杯',
  output_count: 1,
  aspect_ratio: '1:1',
  aspectRatio: '1024x1024',
  resolution: '1K',
  image_refs: [],
  ...changes,
  required_model_revision: 2,
});

/** Queries a task until it says that it has ended. */
export async function follow({ get }: PlainClient, submitted: { query_path: string }) {
  for (let query = 0; query < 10; query += 1) {
    const task = await get(submitted.query_path);
    if (task.terminal) return task;
  }
  throw new Error('The task did not end');
}
