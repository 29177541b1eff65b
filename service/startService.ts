import { createHmac } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import multipart from '@fastify/multipart';
import fastify from 'fastify';
import { allowPages } from './http/allowPages';
import { readJsonBodies } from './http/readJsonBodies';
import { Refusal } from './http/refusals';
import { openCall, refuse, serveRoutes } from './http/serveRoutes';
import { readCertificate } from './readCertificate';
import { accountRoutes } from './routes/account';
import { fileRoutes } from './routes/files';
import { generationV2Routes } from './routes/generationV2';
import { storageRoutes, uploadRoutes } from './routes/uploads';
import { createState } from './state/ServiceState';

export interface ServiceOptions {
  /** Where the certificate and all files are kept; a folder of its own, removed at the end, when absent. */
  data?: string;
  /** Any free port when absent. */
  port?: number;
  /** Tasks take about five seconds, for a person; otherwise they finish at their second query. */
  slow?: boolean;
}

export const serviceName = 'service.orvanta.test';

/** Starts the practice service on this computer only. */
export async function startService(options: ServiceOptions = {}) {
  const data = options.data ?? (await mkdtemp(join(tmpdir(), 'orvanta-service-')));
  const certificate = await readCertificate(data, serviceName);
  // Nobody's own password, and still the same at the next start: it follows from the key kept beside the files.
  const password = createHmac('sha256', certificate.key)
    .update('practice accounts')
    .digest('base64url')
    .slice(0, 12);
  const origin = `https://${serviceName}`;
  const newState = () =>
    createState({ password, folder: join(data, 'files'), origin, slow: options.slow ?? false });
  const state = newState();
  const current = () => state;

  const app = fastify({
    https: { key: certificate.key, cert: certificate.certificate },
    bodyLimit: 64 * 1024 * 1024,
    forceCloseConnections: true,
  });
  allowPages(app);
  await app.register(multipart);
  readJsonBodies(app);
  serveRoutes(app, current, [...accountRoutes, ...uploadRoutes, ...fileRoutes, ...generationV2Routes]);
  await app.register(async (storage) => {
    // Bytes sent to storage are taken as they come, whatever their type.
    storage.removeAllContentTypeParsers();
    storage.addContentTypeParser('*', (_request, payload, done) => done(null, payload));
    serveRoutes(storage, current, storageRoutes);
  });
  app.setNotFoundHandler((request, reply) =>
    refuse(openCall(current(), request, reply), new Refusal('noSuchRoute')),
  );
  app.setErrorHandler((error, request, reply) =>
    refuse(openCall(current(), request, reply), new Refusal('badJson', String(error))),
  );
  await app.listen({ host: '127.0.0.1', port: options.port ?? 0 });

  return {
    name: serviceName,
    port: (app.server.address() as AddressInfo).port,
    origin,
    controlOrigin: 'http://127.0.0.1:0',
    certificateFile: certificate.certificateFile,
    spkiHash: certificate.spkiHash,
    login: { username: 'main', password },
    async stop() {
      await app.close();
      if (!options.data) await rm(data, { recursive: true, force: true });
    },
  };
}

export type PracticeService = Awaited<ReturnType<typeof startService>>;
