import { expect, test } from 'vitest';
import { playHistories } from './playHistories';

// ORVX_FLOW=pictureForms ORVX_CORES=2 npx vitest run --project unit tests/simulation/simulation
// ORVX_HISTORIES=20000 plays that many of each flow; ORVX_SEED=4711 prints what happens in one.
const { ORVX_FLOW, ORVX_HISTORIES, ORVX_SEED, ORVX_CORES } = process.env;

test('in every simulated history users pay once and lose nothing', { timeout: 6 * 3_600_000 }, async () => {
  const reports = await playHistories({
    flowNames: ORVX_FLOW?.split(','),
    histories: Number(ORVX_HISTORIES) || undefined,
    seed: Number(ORVX_SEED) || undefined,
    cores: Number(ORVX_CORES) || undefined,
  });
  const lines = reports.flatMap(({ flow, played, milliseconds, failures: [first] }) => [
    ...(first ? [`${flow}, seed ${first.seed}`, ...first.log, ...first.violations] : []),
    `${flow}: ${played} histories in ${(milliseconds / 1_000).toFixed(1)} s of one core`,
  ]);
  process.stdout.write(`${lines.join('\n')}\n`);

  expect(reports.length, 'flows played').toBeGreaterThan(0);
  const found = reports.flatMap(({ flow, failures }) =>
    failures.flatMap(({ seed, violations }) => violations.map((text) => `${flow}, seed ${seed}: ${text}`)),
  );
  expect(found).toEqual([]);
});
