/*
 * Lists the project root one level deep and the named folders to their full depth, so that
 * node_modules, for one, is not walked. Paths are relative to the root.
 */
import { readdirSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { projectRoot } from './projectRoot.mjs';

const folders = ['contracts', 'desktop', 'docs', 'host', 'pages', 'scripts', 'service', 'tests'];

/** The project's own files and folders, the folders with a "/" at the end. */
export function projectPaths() {
  const inFolders = folders.flatMap((folder) =>
    readdirSync(join(projectRoot, folder), { recursive: true, withFileTypes: true }).map((entry) => {
      // Windows separates with a backslash; this gives the same paths on each system.
      const path = relative(projectRoot, join(entry.parentPath, entry.name)).split(sep).join('/');
      return entry.isDirectory() ? `${path}/` : path;
    }),
  );
  return [...readdirSync(projectRoot), ...folders.map((folder) => `${folder}/`), ...inFolders];
}
