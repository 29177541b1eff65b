import { createHmac } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import multipart from '@fastify/multipart';
import fastify, { type FastifyInstance } from 'fastify';
import { allowPages } from './http/allowPages';
import { readJsonBodies } from './http/readJsonBodies';
import { Refusal } from './http/refusals';
import { openCall, refuse, serveRoutes } from './http/serveRoutes';
import { readCertificate } from './readCertificate';
import type { ScenarioOrder } from './scenarios/ScenarioBook';
import { startControl } from './startControl';
import { createState, type ServiceState } from './state/ServiceState';
import { scenariosOf, subjects } from './subjects';

export interface ServiceOptions {
  /** Where the certificate and all files are kept; a folder of its own, removed at the end, when absent. */
  data?: string;
  /** Any free port when absent. */
  port?: number;
  /** Tasks take about five seconds, for a person; otherwise they finish at their second query. */
  slow?: boolean;
  /** Results are flat colours, the same as `plainColours`, that a test can check by the pixel. */
  plain?: boolean;
}

const name = 'service.orvanta.test';
const origin = `https://${name}`;

/** Starts the practice service on this computer only. */
export async function startService(options: ServiceOptions = {}) {
  const data = options.data ?? (await mkdtemp(join(tmpdir(), 'orvanta-service-')));
  const { key, certificate, certificateFile, spkiHash } = await readCertificate(data, name);
  // Nobody's own password, and still the same at the next start: it follows from the key kept beside the files.
  const password = createHmac('sha256', key).update('practice accounts').digest('base64url').slice(0, 12);

  const { slow = false, plain = false } = options;
  const scenarios = scenariosOf(subjects);
  const newState = () =>
    createState({ password, folder: join(data, 'files'), origin, slow, plain, scenarios });
  let state = newState();

  const app = fastify({
    https: { key, cert: certificate },
    bodyLimit: 64 * 1024 * 1024,
    forceCloseConnections: true,
  });
  await serve(app as unknown as FastifyInstance, () => state);
  await app.listen({ host: '127.0.0.1', port: options.port ?? 0 });
  const control = await startControl(
    () => state,
    () => {
      state = newState();
    },
  );

  return {
    name,
    port: portOf(app),
    certificateFile,
    spkiHash,
    login: { username: 'main', password },
    origin,
    controlOrigin: `http://127.0.0.1:${portOf(control)}`,
    addScenario: (order: ScenarioOrder) => state.scenarios.add(order),
    async stop() {
      await Promise.all([app.close(), control.close()]);
      if (!options.data) await rm(data, { recursive: true, force: true });
    },
  };
}

/** @internal */
export type PracticeService = Awaited<ReturnType<typeof startService>>;

async function serve(app: FastifyInstance, current: () => ServiceState): Promise<void> {
  allowPages(app);
  await app.register(multipart);
  readJsonBodies(app);
  serveRoutes(
    app,
    current,
    subjects.flatMap(({ routes }) => routes),
  );
  await app.register(async (storage) => {
    // Bytes sent to storage are taken as they come, whatever their type.
    storage.removeAllContentTypeParsers();
    storage.addContentTypeParser('*', (_request, payload, done) => done(null, payload));
    serveRoutes(
      storage,
      current,
      subjects.flatMap(({ storageRoutes = [] }) => storageRoutes),
    );
  });
  app.setNotFoundHandler((request, reply) =>
    refuse(openCall(current(), request, reply), new Refusal('noSuchRoute')),
  );
  app.setErrorHandler((error, request, reply) => refuse(openCall(current(), request, reply), error));
}

const portOf = ({ server }: { server: { address(): AddressInfo | string | null } }) =>
  (server.address() as AddressInfo).port;
