import { join } from 'node:path';
import { build, normalizePath, type Plugin } from 'vite';
import { projectRoot } from '../../scripts/projectRoot.mjs';

/** What the host's code imports, and the file in `system/` that it gets instead. */
const REPLACED_MODULES: [RegExp, string][] = [
  [/^node:fs(?:\/promises)?$/, 'files'],
  [/^undici$/, 'network'],
  [/^node:timers\/promises$|\/timeLimit$/, 'timers'],
];

const simulatedSystem: Plugin = {
  name: 'simulated-system',
  enforce: 'pre',
  resolveId(source, importer) {
    if (!importer?.startsWith(normalizePath(join(projectRoot, 'host/')))) return null;
    const file = REPLACED_MODULES.find(([pattern]) => pattern.test(source))?.[1];
    return file && normalizePath(join(projectRoot, `tests/simulation/system/${file}.ts`));
  },
};

/** Bundles the worker and returns its folder, which lies inside the project so that the bundle finds its packages. */
export async function buildWorker(): Promise<string> {
  const outDir = join(projectRoot, `.cache/simulation-${process.pid}`);
  await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    plugins: [simulatedSystem],
    build: { ssr: 'tests/simulation/historyWorker.ts', outDir, target: 'node20' },
  });
  return outDir;
}
