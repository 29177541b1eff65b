/*
 * Sets up a collector for one test: a real HTTP server plays the service, and the host's own
 * bridge and channels run against it. Requests made through `bridge` or `local` pass through the
 * host, and what it sends on lands in `cloud.calls`, where the test can inspect it. Call it inside
 * a running test, because the clean-up is tied to that test's end.
 */
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { channels } from '../../../contracts/bridge/channels';
import { testHost } from '../../bridge/testing/testHost';
import { testServer } from '../../cloud/testing/testService';
import { bridgeState, startHotCollectorBridge } from '../bridge/bridgeServer';
import { hotCollectorBridgeApprovedOrigins } from '../collectorSession';
import { readHotProductStore } from '../library/hotProductStore';
import { registerHotCollectorChannels } from '../registerHotCollectorChannels';

/**
 * Extension ids have 32 letters from a to p, so this one has a valid form.
 */
export const pairedOrigin = `chrome-extension://${'a'.repeat(32)}`;

/**
 * `from` shifts the links: rows(1, 451) is the single row /451, and rows(3) and rows(3, 2) share
 * /2.
 */
export const rows = (count: number, from = 0) =>
  Array.from({ length: count }, (_, index) => ({ product_url: `https://shop.example.com/${from + index}` }));

interface CloudCall {
  url: URL;
  authorization: string | undefined;
  body: Record<string, unknown>;
}
/** A text is sent as it is. */
type CloudAnswer = [status: number, body: unknown];

/** A signed-in host with a running bridge, one paired extension and a scripted service. */
export async function testCollector() {
  const cloud = {
    calls: [] as CloudCall[],
    // Looked up again for every request, so a test can replace it between steps.
    answer: (_call: CloudCall): CloudAnswer | Promise<CloudAnswer> => [200, {}],
  };
  const cloudApiBaseUrl = await testServer(async (request, response) => {
    const url = new URL(request.url ?? '', cloudApiBaseUrl);
    const call = {
      url,
      authorization: request.headers.authorization,
      body: JSON.parse((await text(request)) || '{}'),
    };
    // Recorded before the answer is made, so refused calls are listed too.
    cloud.calls.push(call);
    const [status, body] = await cloud.answer(call);
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  const host = testHost({ cloudApiBaseUrl });
  registerHotCollectorChannels(host);
  // Port 0 lets the system pick a free port, so tests can run side by side; `bridge` reads the
  // address from the state.
  await startHotCollectorBridge(host, 0);
  onTestFinished(() => host.desktop.runQuitSteps());
  // Approves the origin directly, without going through pairing.
  hotCollectorBridgeApprovedOrigins(host).add(pairedOrigin);
  const signIn = (accessToken: string) => host.call(channels.setHotCollectorBridgeSession, { accessToken });
  await signIn('first');

  /** A POST when there is a body; a text is sent as it is. */
  async function bridge(
    route: string,
    body?: unknown,
    headers: Record<string, string> = { origin: pairedOrigin },
  ) {
    const response = await host.cloud.fetch(`${bridgeState(host).address}/hot-collector/bridge/${route}`, {
      headers,
      ...(body !== undefined && {
        method: 'POST',
        body: typeof body === 'string' ? body : JSON.stringify(body),
      }),
    });
    // httpStatus comes last, so a field of that name in the reply cannot hide the real status.
    return { ...JSON.parse(await response.text()), httpStatus: response.status };
  }

  async function local(method: string, path: string, body?: unknown) {
    const reply = await host.call(channels.hotCollectorLocalRequest, {
      method,
      path: `/client/hot-products${path}`,
      body,
    });
    return { httpStatus: reply.status, ...JSON.parse(reply.body) };
  }

  // `store` is a function, so each call reads the library as it is then.
  return { host, cloud, signIn, bridge, local, store: () => readHotProductStore(host) };
}
