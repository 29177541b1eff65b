// The client as users get it: one folder with host, pages, the packages they need and a launcher.
// Usage: npm run package                        makes it for this system, in release/Orvanta
//        npm run package -- --platform win32    makes it for Windows, with Node.js, in release/Orvanta-win32
// ORVX_API_BASE_URL builds the service's address in. Otherwise the client needs that setting when it starts.
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';
import { installForWindows } from './windows/installForWindows.mjs';

// The C library keeps freed memory for each thread that has scaled pictures, hundreds of megabytes in all. With two
// arenas it keeps little.
const shellLauncher = `#!/bin/sh
export MALLOC_ARENA_MAX="\${MALLOC_ARENA_MAX:-2}"
exec node "$(dirname "$(readlink -f "$0")")/host/main.js" "$@"
`;
const windowsLauncher = '@"%~dp0runtime\\node.exe" "%~dp0runtime\\launch.mjs" %*\r\n';

/**
 * Puts the built client into a folder. What else stands there stays: a client may have kept its cache in it.
 * @param {string} folder
 * @param {string} [dist]
 * @param {{ node: string, packages: string }} [windows] folders with Node.js and with the packages for Windows
 * @returns {string} path of the launcher
 */
export function packageClient(folder, dist = join(projectRoot, 'dist'), windows = undefined) {
  mkdirSync(folder, { recursive: true });
  const put = (/** @type {string} */ from, /** @type {string} */ to) => {
    rmSync(join(folder, to), { recursive: true, force: true });
    const filter = (/** @type {string} */ path) => !/\.(map|sources|modules)$/.test(path);
    cpSync(from, join(folder, to), { recursive: true, filter });
  };
  put(join(dist, 'release'), 'host');
  put(join(dist, 'pages'), 'pages');
  put(join(dist, 'resources/pose/landmarks'), 'resources/pose/landmarks');
  rmSync(join(folder, 'node_modules'), { recursive: true, force: true });
  const installed = windows?.packages ?? projectRoot;
  for (const path of productionPackages(installed)) put(join(installed, path), path);
  put(join(projectRoot, 'THIRD-PARTY.md'), 'THIRD-PARTY.md');

  const { name, version } = readJson('package.json');
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify({ name, version, type: 'module' })}\n`);
  if (windows) {
    put(join(windows.node, 'bin/node.exe'), 'runtime/node.exe');
    put(join(projectRoot, 'scripts/windows/launch.mjs'), 'runtime/launch.mjs');
  }
  const path = join(folder, windows ? 'Orvanta.cmd' : 'Orvanta');
  writeFileSync(path, windows ? windowsLauncher : shellLauncher, { mode: 0o755 });
  return path;
}

/**
 * What the host loads when it runs. All that pages use is in their scripts already.
 * @param {string} installed the folder that holds `node_modules`
 */
function productionPackages(installed) {
  /** @type {[string, { dev?: boolean }][]} */
  const locked = Object.entries(readJson('package-lock.json').packages);
  // Those made for other systems are not installed.
  return locked
    .filter(([path, { dev }]) => path && !dev && existsSync(join(installed, path)))
    .map(([path]) => path);
}

/** @param {string} name */
const readJson = (name) => JSON.parse(readFileSync(join(projectRoot, name), 'utf8'));

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { platform } = parseArgs({
    options: { platform: { type: 'string', default: process.platform } },
  }).values;
  if (platform !== 'win32' && platform !== process.platform) {
    console.error(`This system can package for ${process.platform} and win32, not for ${platform}.`);
    process.exit(1);
  }
  await installMissing();
  const { build } = await import('./build.mjs');
  await build(['pages', 'release', 'resources']);
  const windows = platform === 'win32' ? await installForWindows() : undefined;
  const folder = join(projectRoot, 'release', windows ? 'Orvanta-win32' : 'Orvanta');
  console.log(`Start the client with ${packageClient(folder, undefined, windows)}`);
}
