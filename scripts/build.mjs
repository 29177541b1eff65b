// Builds the pages and the Node.js programs into `dist`, each only when its sources have changed.
// Usage: NODE_ENV=production node scripts/build.mjs [pages|host|release|service|resources …]
import { spawn } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { copyLandmarkFiles } from './copyLandmarkFiles.mjs';
import { projectRoot } from './projectRoot.mjs';

/**
 * `release` is the host as users get it: it trusts no page server and no practice service, and knows the service
 * that it is built for.
 * @type {Record<string, { sources: string[], program?: string, packaged?: boolean }>}
 */
const parts = {
  pages: { sources: ['pages', 'contracts', 'desktop/page', 'vite.config.ts'] },
  host: { sources: ['host', 'contracts', 'desktop'], program: 'host/main.ts' },
  release: { sources: ['host', 'contracts', 'desktop'], program: 'host/main.ts', packaged: true },
  service: { sources: ['service'], program: 'service/main.ts' },
  resources: { sources: ['scripts/copyLandmarkFiles.mjs'] },
};

const program = fileURLToPath(import.meta.url);
const dist = join(projectRoot, 'dist');
const releaseService = process.env.ORVX_API_BASE_URL?.trim() ?? '';
const releaseStorageDomain = process.env.ORVX_STORAGE_DOMAIN?.trim() ?? '';

/** @param {string[]} [names] all parts when absent */
export async function build(names = Object.keys(parts)) {
  if (names.every(isUpToDate)) return;
  // In a process of its own, since Vite builds for the NODE_ENV that it finds: from tests, for example, the pages
  // would come with React's slow development form.
  const env = { ...process.env, NODE_ENV: 'production' };
  const builder = spawn(process.execPath, [program, ...names], { stdio: 'inherit', env });
  const [code] = await once(builder, 'exit');
  if (code !== 0) throw new Error('The build failed, see above.');
}

/** @param {string} name */
const isUpToDate = (name) => readIfThere(join(dist, name, '.sources')) === sourcesOf(name);

/** @param {string} name */
function sourcesOf(name) {
  const part = parts[name];
  if (!part) throw new Error(`There is no part "${name}", only ${Object.keys(parts).join(', ')}.`);
  const common = [
    'build.mjs',
    'kitLayer.mjs',
    'listSources.mjs',
    'pageScriptPlugin.mjs',
    'undiciParts.mjs',
  ].map((file) => `scripts/${file}`);
  const paths = [...part.sources, ...common, 'package.json', 'package-lock.json'];
  return fingerprint(paths, part.packaged ? releaseService + releaseStorageDomain : '');
}

/** @param {string} name */
async function buildPart(name) {
  const sources = sourcesOf(name);
  // Built beside the old one and put in its place whole, so that nobody ever starts half a program.
  const draft = join(dist, `.${name}-${randomBytes(4).toString('hex')}`);
  const entry = parts[name]?.program;
  try {
    if (name === 'resources') copyLandmarkFiles(draft);
    else await (entry ? buildProgram(entry, draft, parts[name]?.packaged) : buildPages(draft));
    writeFileSync(join(draft, '.sources'), sources);
    replaceFolder(draft, join(dist, name));
  } finally {
    // Still there only when something failed.
    rmSync(draft, { recursive: true, force: true });
  }
}

/** @param {string} outDir */
async function buildPages(outDir) {
  const { build } = await import('vite');
  const configFile = join(projectRoot, 'vite.config.ts');
  await build({ root: join(projectRoot, 'pages'), configFile, logLevel: 'warn', build: { outDir } });
}

/**
 * Packages stay outside the bundle. The host starts sooner as CommonJS, and with the many files of `undici` in one.
 * @param {string} entry
 * @param {string} outDir
 * @param {boolean} [packaged]
 */
async function buildProgram(entry, outDir, packaged = false) {
  const { build } = await import('vite');
  const { pageScriptPlugin } = await import('./pageScriptPlugin.mjs');
  const { undiciParts } = await import('./undiciParts.mjs');
  const isHost = entry.startsWith('host/');
  await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    plugins: [pageScriptPlugin(), ...(isHost ? [undiciParts()] : [])],
    define: {
      PACKAGED: JSON.stringify(packaged),
      RELEASE_SERVICE: JSON.stringify(packaged ? releaseService : ''),
      RELEASE_STORAGE_DOMAIN: JSON.stringify(packaged ? releaseStorageDomain : ''),
    },
    ssr: { noExternal: isHost ? ['undici'] : [] },
    build: {
      ssr: entry,
      outDir,
      target: 'node20',
      sourcemap: true,
      rollupOptions: {
        output: {
          format: isHost ? 'cjs' : 'es',
          // Beside Chinese texts, its source would take two bytes of memory for each character.
          codeSplitting: { groups: [{ name: 'undici', test: /node_modules[\\/]undici/ }] },
          entryFileNames: 'main.js',
          chunkFileNames: '[name]-[hash].js',
        },
      },
    },
  });
  if (isHost) writeFileSync(join(outDir, 'package.json'), '{ "type": "commonjs" }\n');
}

/**
 * Names and contents of all sources; tests don't count.
 * @param {string[]} paths
 * @param {string} setting
 */
function fingerprint(paths, setting) {
  const hash = createHash('sha256').update(setting);
  for (const path of paths) {
    const isFolder = statSync(join(projectRoot, path), { throwIfNoEntry: false })?.isDirectory();
    const files = isFolder
      ? readdirSync(join(projectRoot, path), { recursive: true, withFileTypes: true })
      : null;
    const names = files
      ?.filter((file) => file.isFile() && !/\.test\.tsx?$/.test(file.name))
      .map((file) => join(file.parentPath, file.name))
      .sort();
    for (const name of names ?? [join(projectRoot, path)]) hash.update(name).update(readIfThere(name) ?? '');
  }
  return hash.digest('hex');
}

/**
 * @param {string} draft
 * @param {string} target
 */
function replaceFolder(draft, target) {
  mkdirSync(dist, { recursive: true });
  const old = `${draft}-old`;
  try {
    if (existsSync(target)) renameSync(target, old);
    renameSync(draft, target);
  } catch (error) {
    // A parallel build of the same sources may have finished first; anything else leaves an old build in place.
    if (readIfThere(join(target, '.sources')) !== readIfThere(join(draft, '.sources'))) {
      throw new Error(`${target} could not be replaced. Is the client still running?`, { cause: error });
    }
  }
  rmSync(old, { recursive: true, force: true });
}

/** @param {string} path */
function readIfThere(path) {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return null;
  }
}

if (process.argv[1] === program) {
  const names = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(parts);
  await Promise.all(names.filter((name) => !isUpToDate(name)).map(buildPart));
}
