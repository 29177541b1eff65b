import { join } from 'node:path';
import { build, normalizePath, type Plugin, Visitor } from 'vite';
import { projectRoot } from '../../scripts/projectRoot.mjs';

/** A folder, what its code imports, and the file in `system/` that it gets instead. */
const REPLACED_MODULES: [string, RegExp, string][] = [
  ['host/', /^node:fs(?:\/promises)?$/, 'files'],
  ['host/', /^undici$/, 'network'],
  ['host/', /^node:timers\/promises$|\/timeLimit$/, 'timers'],
  ['host/', /\/openPicture$/, 'openPicture'],
  ['service/', /^node:timers\/promises$/, 'serviceTimers'],
  ['service/', /\/ffmpeg$/, 'ffmpeg'],
  ['pages/agents/', /\/(?:exportEngine|outfitPoseDetection)$/, 'pageEngines'],
];

const simulatedSystem: Plugin = {
  name: 'simulated-system',
  enforce: 'pre',
  resolveId(source, importer) {
    const file = REPLACED_MODULES.find(
      ([folder, pattern]) =>
        pattern.test(source) && importer?.startsWith(normalizePath(join(projectRoot, folder))),
    )?.[2];
    return file && normalizePath(join(projectRoot, `tests/simulation/system/${file}.ts`));
  },
};

/**
 * Node.js 20 makes new hidden classes for every `{ ...old, more }`, which takes twenty times as long as the copy and
 * keeps ended histories in memory. `{ ...null, ...old, more }` means the same and avoids that path.
 */
const fastSpreads: Plugin = {
  name: 'fast-spreads',
  // After the bundler's own simplifications, which would undo it.
  generateBundle(_, bundle) {
    for (const chunk of Object.values(bundle)) {
      if (chunk.type !== 'chunk') continue;
      const { code } = chunk;
      const starts = [0];
      new Visitor({
        ObjectExpression({ properties: [first, second] }) {
          if (first?.type === 'SpreadElement' && second) starts.push(first.start);
        },
      }).visit(this.parse(code));
      starts.sort((a, b) => a - b);
      chunk.code = starts.map((start, index) => code.slice(start, starts[index + 1])).join('...null, ');
    }
  },
};

/** Bundles the worker and returns its folder, which lies inside the project so that the bundle finds its packages. */
export async function buildWorker(): Promise<string> {
  const outDir = join(projectRoot, `.cache/simulation-${process.pid}`);
  await build({
    root: projectRoot,
    configFile: false,
    logLevel: 'warn',
    plugins: [simulatedSystem, fastSpreads],
    build: {
      ssr: 'tests/simulation/historyWorker.ts',
      outDir,
      target: 'node20',
      // Simulated time doesn't wait for a file to load.
      rolldownOptions: { checks: { bundlerTimings: false }, output: { codeSplitting: false } },
    },
  });
  return outDir;
}
