// How close the client comes to the fastest that this machine could be: each measurement in tests/bench answers
// with its ratio to a floor that it measured in the same run, best on a machine with nothing else to do.
// Usage: npm run bench [-- --json] [NAME …]
// `polling` runs only when it is named: it takes an hour, or BENCH_MINUTES.
import { readdirSync } from 'node:fs';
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

/** @type {Record<string, number>} */
const ratios = {};
const line = (/** @type {(string | number)[]} */ ...cells) =>
  cells
    .map((cell) => (typeof cell === 'number' ? cell.toFixed(2) : cell).padEnd(12))
    .join('')
    .trimEnd();
if (!json) console.log(line('', 'ratio', 'goal', 'at most'));
const folder = join(projectRoot, 'tests/bench');
for (const file of readdirSync(folder).sort()) {
  const {
    name,
    aim = { goal: '', atMost: '' },
    onDemand,
    measure,
  } = await importTypeScript(join(folder, file));
  // Files that only help others measure nothing themselves.
  if (!measure || (wanted.length > 0 ? !wanted.includes(name) : onDemand)) continue;
  const ratio = await measure();
  ratios[name] = Math.round(ratio * 1000) / 1000;
  if (!json) console.log(line(name, ratio, aim.goal, aim.atMost));
}
if (json) console.log(JSON.stringify(ratios));
process.exit();
