import { expect, test } from 'vitest';
import { playHistories } from './playHistories';

// A long run: ORVX_LONG_TESTS=1 npx vitest run --project unit simulation
// What happens in one history: ORVX_SEED=4711 npx vitest run --project unit simulation
const seed = Number(process.env.ORVX_SEED);
const last = seed || (process.env.ORVX_LONG_TESTS ? 100_000 : 3_000);

test(`in ${seed ? 1 : last} histories users pay once, and lose nothing`, { timeout: 3_600_000 }, async () => {
  const found = await playHistories({ first: seed || 1, last, isTold: seed > 0 });
  const [worst] = found;
  if (worst) console.log([`History ${worst.seed}`, ...worst.story, ...worst.broken].join('\n'));
  expect(
    found.filter(({ broken }) => broken.length > 0).map(({ seed, broken }) => [seed, ...broken]),
  ).toEqual([]);
});
