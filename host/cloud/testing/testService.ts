import { createServer as createPlainServer, type RequestListener, type Server } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { generate } from 'selfsigned';
import { onTestFinished, vi } from 'vitest';
import { testHost } from '../../bridge/testing/testHost';
import type { DevelopmentService } from '../developmentService';
import { registerCloudChannels } from '../registerCloudChannels';

export function testCloudHost(developmentService: DevelopmentService | null = null) {
  const address = developmentService ? `https://${developmentService.name}` : '';
  const host = testHost({ cloudApiBaseUrl: address, developmentService });
  registerCloudChannels(host);
  return host;
}

/** A server for one test, on this computer. Answers its address without a slash at the end. */
export async function testServer(answer: RequestListener): Promise<string> {
  const port = await listen(createPlainServer(answer));
  return `http://127.0.0.1:${port}`;
}

/** A proxy for one test, which the environment names. `asked` are the hosts that it was to connect to. */
export async function useTestProxy(answer: (socket: Duplex) => void): Promise<{ asked: string[] }> {
  const asked: string[] = [];
  const server = createPlainServer().on('connect', ({ url = '' }, socket) => {
    asked.push(url);
    answer(socket);
  });
  vi.stubEnv('HTTPS_PROXY', `127.0.0.1:${await listen(server)}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  return { asked };
}

/** The same as a development start's own service, which is found by its name. */
export async function testService(answer: RequestListener): Promise<DevelopmentService> {
  const name = 'cloud.orvanta.test';
  const { cert, private: key } = await generate([{ name: 'commonName', value: name }], {
    keyType: 'ec',
    algorithm: 'sha256',
    extensions: [{ name: 'subjectAltName', altNames: [{ type: 2, value: name }] }],
  });
  const port = await listen(createServer({ cert, key }, answer));
  return { name, port, certificate: cert, spkiHash: '', login: null };
}

async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}
