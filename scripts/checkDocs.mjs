// Finds files that the documentation names and that don't exist. Usage: node scripts/checkDocs.mjs
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { projectPaths } from './projectPaths.mjs';
import { projectRoot } from './projectRoot.mjs';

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
