// Whether the files and folders that the documentation names are still there. Usage: node scripts/checkDocs.mjs
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { projectRoot } from './projectRoot.mjs';

const folders = ['contracts', 'desktop', 'docs', 'host', 'pages', 'scripts', 'service', 'tests'];

/**
 * A path may begin in the project's folder or anywhere below, so that a text can go on with short names.
 * @param {string} text
 * @param {string[]} paths all files and folders of the project, folders with a "/" at the end
 * @returns {string[]} what the text names in backquotes or as a link, and nobody finds
 */
export function missingPaths(text, paths) {
  const named = [...text.matchAll(/`([\w./-]+)`|\]\(([\w./-]+)\)/g)].map(
    ([, code, link]) => code ?? link ?? '',
  );
  const isPath = (/** @type {string} */ name) => /^\w.*(\/|\.(tsx?|mjs|css|json|md|webp))$/.test(name);
  const isThere = (/** @type {string} */ name) => paths.some((path) => `/${path}`.endsWith(`/${name}`));
  return named.filter((name) => isPath(name) && !isThere(name));
}

function projectPaths() {
  const inFolders = folders.flatMap((folder) =>
    readdirSync(join(projectRoot, folder), { recursive: true, withFileTypes: true }).map((entry) => {
      const path = relative(projectRoot, join(entry.parentPath, entry.name)).split(sep).join('/');
      return entry.isDirectory() ? `${path}/` : path;
    }),
  );
  return [...readdirSync(projectRoot), ...folders.map((folder) => `${folder}/`), ...inFolders];
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const paths = projectPaths();
  // The notice of licences speaks of the packaged client.
  for (const page of paths.filter((path) => path.endsWith('.md') && path !== 'THIRD-PARTY.md')) {
    for (const name of missingPaths(readFileSync(join(projectRoot, page), 'utf8'), paths)) {
      console.error(`${page} names ${name}, which is not there any more.`);
      process.exitCode = 1;
    }
  }
}
