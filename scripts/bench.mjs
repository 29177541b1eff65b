// Compares the client with what this machine could do at best (tests/bench/benches.ts). Fails when a limit is missed.
// The machine should have nothing else to do.
// Usage: npm run bench [-- --json] [NAME …]
// `polling` takes an hour, or BENCH_MINUTES, and runs only when it is named. BENCH_DETAILS=1 prints every round.
import { join } from 'node:path';
import { installMissing } from './installMissing.mjs';
import { projectRoot } from './projectRoot.mjs';

const json = process.argv.includes('--json');
const wanted = process.argv.slice(2).filter((option) => option !== '--json');

await installMissing({ display: true });
const { build } = await import('./build.mjs');
await build();
const { importTypeScript } = await import('./importTypeScript.mjs');
// Always on a screen of its own: a person's desktop would be measured with it.
const { startVirtualDisplay } = await import('./virtualDisplay.mjs');
const { display } = await startVirtualDisplay();
process.env.DISPLAY = display;

/** @type {{ name: string, onDemand?: true, measure(): Promise<object> }[]} */
const benches = (await importTypeScript(join(projectRoot, 'tests/bench/benches.ts'))).benches;
const { summarize, tableHead, tableLine } = await importTypeScript(
  join(projectRoot, 'tests/bench/report.ts'),
);
const names = benches.map(({ name }) => name);
const unknown = wanted.find((name) => !names.includes(name));
if (unknown) throw new Error(`There is no bench "${unknown}", only ${names.join(', ')}.`);

const started = performance.now();
const rows = [];
let hasFailed = false;
if (!json) console.log(tableHead);
for (const bench of benches) {
  if (wanted.length > 0 ? !wanted.includes(bench.name) : bench.onDemand) continue;
  try {
    for (const comparison of [await bench.measure()].flat()) {
      const row = summarize(bench, comparison);
      rows.push(row);
      if (!json) console.log(tableLine(row));
      if (process.env.BENCH_DETAILS)
        console.error(JSON.stringify(comparison, (_, value) => value?.toPrecision?.(4) ?? value));
    }
  } catch (error) {
    hasFailed = true;
    console.error(`${bench.name} could not be measured:`, error);
  }
}
console.log(
  json ? JSON.stringify(rows) : `Measured in ${Math.round((performance.now() - started) / 1000)} s.`,
);
process.exit(hasFailed || rows.some(({ limitMet }) => !limitMet) ? 1 : 0);
