// The client as users get it: one folder with host, pages, the packages they need and a launcher.
// Usage: npm run package    makes it in release/Orvanta
// With ORVX_API_BASE_URL it is made for that service; without, it learns the address only when it starts.
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';

const launcher =
  process.platform === 'win32'
    ? { name: 'Orvanta.cmd', text: '@node "%~dp0host\\main.js" %*\r\n' }
    : {
        name: 'Orvanta',
        text: '#!/bin/sh\nexec node "$(dirname "$(readlink -f "$0")")/host/main.js" "$@"\n',
      };

/**
 * Puts the built client into a folder. What else stands there stays: a client may have kept its cache in it.
 * @param {string} folder
 * @param {string} [dist]
 * @returns {string} path of the launcher
 */
export function packageClient(folder, dist = join(projectRoot, 'dist')) {
  mkdirSync(folder, { recursive: true });
  const put = (/** @type {string} */ from, /** @type {string} */ to) => {
    rmSync(join(folder, to), { recursive: true, force: true });
    const filter = (/** @type {string} */ path) => !/\.map$|\.sources$/.test(path);
    cpSync(from, join(folder, to), { recursive: true, filter });
  };
  put(join(dist, 'release'), 'host');
  put(join(dist, 'pages'), 'pages');
  rmSync(join(folder, 'node_modules'), { recursive: true, force: true });
  for (const path of productionPackages()) put(join(projectRoot, path), path);
  put(join(projectRoot, 'THIRD-PARTY.md'), 'THIRD-PARTY.md');

  const { name, version } = readJson('package.json');
  writeFileSync(join(folder, 'package.json'), `${JSON.stringify({ name, version, type: 'module' })}\n`);
  const path = join(folder, launcher.name);
  writeFileSync(path, launcher.text, { mode: 0o755 });
  return path;
}

/** What the host loads when it runs. All that pages use is in their scripts already. */
function productionPackages() {
  /** @type {[string, { dev?: boolean }][]} */
  const locked = Object.entries(readJson('package-lock.json').packages);
  // Those made for other systems are not installed.
  return locked
    .filter(([path, { dev }]) => path && !dev && existsSync(join(projectRoot, path)))
    .map(([path]) => path);
}

/** @param {string} name */
const readJson = (name) => JSON.parse(readFileSync(join(projectRoot, name), 'utf8'));

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await installMissing();
  const { build } = await import('./build.mjs');
  await build(['pages', 'release']);
  console.log(`Start the client with ${packageClient(join(projectRoot, 'release/Orvanta'))}`);
}
