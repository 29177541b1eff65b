import { execFileSync } from 'node:child_process';
import { createServer as createPlainServer, type RequestListener, type Server } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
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
  const request = ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'];
  const forName = ['-subj', `/CN=${name}`, '-addext', `subjectAltName=DNS:${name}`];
  const keyAndCertificate = execFileSync('openssl', [...request, ...forName, '-keyout', '-', '-out', '-'], {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const port = await listen(createServer({ cert: keyAndCertificate, key: keyAndCertificate }, answer));
  return { name, port, certificate: keyAndCertificate, spkiHash: '', login: null };
}

async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}
