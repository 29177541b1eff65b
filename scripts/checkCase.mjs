// Finds paths that Windows and macOS can't tell apart. Usage: node scripts/checkCase.mjs
import { fileURLToPath } from 'node:url';
import { projectPaths } from './projectPaths.mjs';

/**
 * Modules are compared without their extension too: `./Foo` resolves to `foo.ts` before `Foo.tsx` there.
 * @param {string[]} paths files, and folders with a "/" at the end
 * @returns {[string, string][]}
 */
export function caseClashes(paths) {
  /** @type {Map<string, { name: string, path: string }>} */
  const seen = new Map();
  return paths.flatMap((path) => {
    const name = path.replace(/(\/|\.(tsx?|m?js))$/, '');
    // A folder and a module don't clash: no folder here is imported by its name.
    const key = `${name.toLowerCase()}${path.endsWith('/') ? '/' : ''}`;
    const earlier = seen.get(key);
    seen.set(key, { name, path });
    const clashes = earlier && (earlier.name !== name || earlier.path.toLowerCase() === path.toLowerCase());
    return clashes ? [/** @type {[string, string]} */ ([earlier.path, path])] : [];
  });
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  for (const [first, second] of caseClashes(projectPaths())) {
    console.error(`${first} and ${second} differ only in case. Rename one: Windows and macOS confuse them.`);
    process.exitCode = 1;
  }
}
