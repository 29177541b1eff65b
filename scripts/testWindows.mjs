// The unit tests of host/ and desktop/ with Node.js for Windows, under Wine. Everything is kept in .cache/windows.
// Usage: npm run test:windows [-- FILTER …] where filters are parts of test files' paths
import { spawnSync } from 'node:child_process';
import { closeSync, cpSync, openSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';
import { installForWindows, installProgram, windowsCache } from './windows/installForWindows.mjs';
import { prepareWine } from './windows/prepareWine.mjs';

const sources = ['contracts', 'desktop', 'host', 'scripts', 'service'];
const settings = ['package.json', 'tsconfig.json', 'tsconfig.base.json', 'vitest.config.ts'];

await installMissing({ wine: true });
const { node, packages: copy } = await installForWindows();
const videoPrograms = [await installProgram('ffmpeg'), await installProgram('ffprobe')];
const env = {
  ...process.env,
  ...(await prepareWine()),
  WINEPATH: videoPrograms.map((folder) => `Z:${folder.replaceAll('/', '\\')}`).join(';'),
};
for (const name of [...sources, ...settings]) {
  rmSync(join(copy, name), { recursive: true, force: true });
  cpSync(join(projectRoot, name), join(copy, name), { recursive: true });
}

const filters = process.argv.length > 2 ? process.argv.slice(2) : ['host/', 'desktop/'];
const vitest = [
  'node_modules/vitest/vitest.mjs',
  'run',
  '--project',
  'unit*',
  '--maxWorkers',
  '2',
  ...filters,
];
// Under Wine, Node.js can write to a file but not to a pipe.
const log = join(windowsCache, 'tests.log');
const output = openSync(log, 'w');
console.log(`Running the tests; their output goes to ${log}`);
const { status } = spawnSync('wine', [join(node, 'bin/node.exe'), ...vitest], {
  cwd: copy,
  env,
  stdio: ['ignore', output, output],
});
closeSync(output);
// Ends the processes of this prefix only.
spawnSync('wineserver', ['-k'], { env });
console.log(readFileSync(log, 'utf8'));
process.exitCode = status ?? 1;
