import { vi } from 'vitest';

export interface SentCall {
  /** Such as "GET /client/tickets". */
  call: string;
  headers: Record<string, string>;
  // biome-ignore lint/suspicious/noExplicitAny: bodies are what the tests look at
  body: any;
}

/**
 * A host whose service answers by method and path, `[status, reply]`; anything not named succeeds, and a list of
 * answers is given out one by one. A status of 0 stands for a call without an answer.
 */
export function fakeService(answers: Record<string, [number, unknown] | [number, unknown][]> = {}) {
  const sent: SentCall[] = [];
  vi.stubGlobal('orvanta', {
    platform: 'darwin',
    async apiRequest(request: {
      url: string;
      method: string;
      headers: Record<string, string>;
      body?: string;
    }) {
      const call = `${request.method} ${request.url.replace(SERVICE, '')}`;
      sent.push({ call, headers: request.headers, body: request.body && JSON.parse(request.body) });
      const answer = answers[call] ?? [200, { success: true }];
      const [status, reply] = Array.isArray(answer[0])
        ? ((answer as [number, unknown][]).shift() ?? [0, {}])
        : answer;
      return { ok: status === 200, status, statusText: '', body: JSON.stringify(reply) };
    },
  });
  return { sent, answers, calls: () => sent.map(({ call }) => call) };
}

export const SERVICE = 'https://service.test';
