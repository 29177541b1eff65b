// Plays histories of the paid flows (docs/simulation.md).
// Usage: npm run simulate [-- [--histories N] [--from SEED] [--cores K] [--seed SEED] [FLOW …]]
// Without --histories each flow plays as many as in `npm test`. --seed plays one history and prints its log.
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { importTypeScript } from './importTypeScript.mjs';
import { projectRoot } from './projectRoot.mjs';

const option = /** @type {const} */ ({ type: 'string' });
const { values, positionals } = parseArgs({
  options: { histories: option, from: option, cores: option, seed: option },
  allowPositionals: true,
});

/** @param {keyof typeof values} name */
function count(name) {
  const text = values[name];
  if (text !== undefined && !/^[1-9]\d*$/.test(text)) throw new Error(`--${name} takes a positive integer`);
  return text === undefined ? undefined : Number(text);
}

const selection = {
  flowNames: positionals.length > 0 ? [...new Set(positionals)] : undefined,
  histories: count('histories'),
  firstSeed: count('from'),
  cores: count('cores'),
  seed: count('seed'),
};
const { playHistories, describeReport } = await importTypeScript(
  join(projectRoot, 'tests/simulation/playHistories.ts'),
);
/** @type {{ played: number, failures: unknown[] }[]} */
const reports = await playHistories(selection, (/** @type {unknown} */ report) =>
  console.log(describeReport(report)),
);
const played = reports.reduce((total, report) => total + report.played, 0);
const failed = reports.reduce((total, report) => total + report.failures.length, 0);
console.log(`${played} histories in ${Math.round(process.uptime())} s, ${failed} with violations`);
process.exitCode = failed > 0 ? 1 : 0;
