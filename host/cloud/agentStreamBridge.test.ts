/*
 * Tests the agent's streamed requests from the channel call to a local service that records what
 * reaches it. `openHost` joins the two and builds requests for the tests. The tests cover what
 * must not be sent, which failures prove that a message never arrived, and when open connections
 * are closed. The statuses matter: 400 stands for a message that surely did not leave, 0 for an
 * unknown outcome.
 */
import type { RequestListener } from 'node:http';
import { expect, test, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { codedError } from '../files/errorCode';
import { testCloudHost, testService } from './testing/testService';

async function openHost(answer: RequestListener) {
  const received = vi.fn(answer);
  const host = testCloudHost(await testService(received));
  // A path is put behind the service's address, and a full address stays as it is. Each call makes
  // a new `streamId`, since an id in use is refused.
  const request = (path: string, body?: string) => ({
    streamId: crypto.randomUUID(),
    url: path.startsWith('/') ? host.cloud.cloudApiBaseUrl + path : path,
    headers: { authorization: 'Bearer secret' },
    body,
  });
  return { host, received, request };
}

test('sends nothing for foreign addresses, untrusted senders or unsaved records', async () => {
  const { host, received, request } = await openHost((_, reply) => reply.end());
  // The second address begins with the service's address as text but names another host. The next
  // two leave the prefix once the dots are resolved, and the last shares only the letters before
  // the slash.
  for (const address of [
    'https://example.com/client/agent/turns/1',
    `${host.cloud.cloudApiBaseUrl}.example.com/client/agent/turns/1`,
    '/client/agent/../../account/me',
    '/client/agent/%2e%2e/generation/submit',
    '/client/agent-access/grants',
  ]) {
    expect(await host.call(channels.agentStreamStart, request(address))).toMatchObject({
      error: 'invalid_stream_url',
    });
  }
  const message = request('/client/agent/conversations/1/messages', '{}');
  expect(await host.callFromFrame(channels.agentStreamStart, message)).toMatchObject({
    error: 'untrusted_sender',
  });
  vi.spyOn(host.desktop.storage, 'saved').mockRejectedValue(codedError('ENOSPC', 'full'));
  // The same message can be used again, because the refusal above came before its `streamId` was
  // registered.
  expect(await host.call(channels.agentStreamStart, message)).toMatchObject({ ok: false, status: 400 });
  expect(received).not.toHaveBeenCalled();
});

test('tells a message that found no connection from one that may have arrived', async () => {
  const { host, request } = await openHost((_, reply) => reply.destroy());
  const message = () => request('/client/agent/conversations/1/messages', '{}');
  // The service had the request before it dropped the connection, so the message may have been
  // handled and the status must stay 0.
  expect(await host.call(channels.agentStreamStart, message())).toMatchObject({ ok: false, status: 0 });

  // Only the port is replaced, by one where no listener is expected, so that connecting itself
  // fails.
  const closed = testCloudHost({ ...(await testService(() => {})), port: 9 });
  expect(await closed.call(channels.agentStreamStart, message())).toMatchObject({ ok: false, status: 400 });
});

test("passes on the service's refusal of a message", async () => {
  const detail = '{"detail":"主账号余额不足"}';
  const { host, request } = await openHost((_, reply) => reply.writeHead(402).end(detail));
  const message = request('/client/agent/conversations/1/messages', '{}');
  expect(await host.call(channels.agentStreamStart, message)).toMatchObject({ status: 402, body: detail });
});

test('does not follow the redirect of a message', async () => {
  const { host, received, request } = await openHost((_, reply) =>
    reply.writeHead(307, { location: '/client/agent/again' }).end(),
  );
  const message = request('/client/agent/conversations/1/messages', '{}');
  expect(await host.call(channels.agentStreamStart, message)).toMatchObject({ ok: false, status: 307 });
  // The reply's status alone would not prove that the message was sent once.
  expect(received).toHaveBeenCalledOnce();
});

test('a cancel closes one connection, a navigation the rest', async () => {
  let open = 0;
  const { host, request } = await openHost((_, reply) => {
    // These replies are never ended by the service, so the count falls only when the client closes
    // a connection.
    open += 1;
    reply.on('close', () => open--);
    reply.writeHead(200, { 'content-type': 'text/event-stream' }).write(': open\n\n');
  });
  const first = request('/client/agent/turns/1/events');
  await host.call(channels.agentStreamStart, first);
  await host.call(channels.agentStreamStart, request('/client/agent/turns/2/events'));
  await host.call(channels.agentStreamCancel, first);
  // The service notices the closing later than the cancel call returns, hence the polling.
  await expect.poll(() => open).toBe(1);
  host.navigate('elsewhere');
  await expect.poll(() => open).toBe(0);
});
