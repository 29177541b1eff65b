import { createServer as createPlainServer, type RequestListener, type Server } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { generate } from 'selfsigned';
import { onTestFinished } from 'vitest';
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
