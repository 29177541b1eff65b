// Installs and builds what is missing, then opens the client on the practice service.
// Usage: npm start [-- options of the practice service, such as --scenario replyLost]
//        npm run dev    the same, and pages follow their sources
// With ORVX_API_BASE_URL the client uses that service instead. Without a display, this script orders something on each
// page, always with the practice service, and leaves screenshots and files in walk/ or the folder ORVX_SHOTS.
import { once } from 'node:events';
import { join } from 'node:path';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';
import { spawnBound } from './spawnBound.mjs';

const { DISPLAY, WAYLAND_DISPLAY, ORVX_API_BASE_URL } = process.env;
const hasDisplay = process.platform !== 'linux' || Boolean(DISPLAY || WAYLAND_DISPLAY);
const live = process.argv.includes('--dev');
const serviceOptions = [
  '--slow',
  '--samples',
  ...process.argv.slice(2).filter((option) => option !== '--dev'),
];

// Whatever this script has started ends with it.
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => process.exit(130));

await installMissing({ display: !hasDisplay });
const { build } = await import('./build.mjs');
const { importTypeScript } = await import('./importTypeScript.mjs');
await build(['host', 'service', 'resources', ...(live ? [] : ['pages'])]);

if (!hasDisplay) {
  console.log('There is no display: the client opens on a virtual one.');
  const { startVirtualDisplay } = await import('./virtualDisplay.mjs');
  const { display } = await startVirtualDisplay();
  process.env.DISPLAY = display;
}

if (hasDisplay || live) await openClient();
else {
  const { walk } = await importTypeScript(join(projectRoot, 'scripts/walk/walk.ts'));
  await walk(serviceOptions);
}
process.exit();

async function openClient() {
  const { startPracticeService } = await import('./practiceService.mjs');
  const service = ORVX_API_BASE_URL ? null : await startPracticeService(serviceOptions);
  if (service) {
    const samples = await importTypeScript(join(projectRoot, 'scripts/walk/sampleLibrary.ts'));
    await samples.addSampleLibrary(samples.developmentUserData());
  }
  const env = { ...process.env, ...service?.environment };
  if (live) env.ORVX_DEV_SERVER_URL = await startPageServer();
  const client = spawnBound(process.execPath, [join(projectRoot, 'dist/host/main.js')], {
    stdio: 'inherit',
    env,
  });
  const [code] = await once(client, 'exit');
  await service?.stop();
  process.exitCode = code ?? 1;
}

async function startPageServer() {
  const { createServer } = await import('vite');
  const server = await createServer({
    root: join(projectRoot, 'pages'),
    configFile: join(projectRoot, 'vite.config.ts'),
    server: { host: '127.0.0.1' },
  });
  await server.listen();
  return server.resolvedUrls?.local[0];
}
