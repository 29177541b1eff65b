/*
 * Holds each step open until the test ends it, so that the order in which the limiter hands on
 * slots can be observed.
 */
import { expect, test } from 'vitest';
import { createLimiter } from './createLimiter';

test('a few run at a time, in their order, and a failure stops none of the others', async () => {
  const inTurn = createLimiter(2);
  const begun: number[] = [];
  const ends: (() => void)[] = [];
  const steps = [1, 2, 3, 4].map((step) =>
    inTurn(async () => {
      begun.push(step);
      await new Promise<void>((end) => ends.push(end));
      if (step === 1) throw new Error('refused');
      return step;
    }).catch(() => 'refused'),
  );
  // A timer fires after the pending promise callbacks, so a freed slot has been taken by then.
  const settle = () => new Promise((next) => setTimeout(next));
  await settle();
  expect(begun).toEqual([1, 2]);
  ends[0]?.();
  await settle();
  expect(begun).toEqual([1, 2, 3]);
  for (const end of ends) end();
  await settle();
  // Step 4 adds its end only after step 2 or 3 has finished, hence the second round; ending a
  // settled step again does nothing.
  for (const end of ends) end();
  expect(await Promise.all(steps)).toEqual(['refused', 2, 3, 4]);
});
