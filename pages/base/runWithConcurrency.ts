type Step<Item, Result> = (item: Item, index: number) => Promise<Result>;

/**
 * Runs the step on every item, a few at a time and in their order. The first failure keeps the others from starting
 * and is thrown when those under way have ended.
 */
export async function runWithConcurrency<Item, Result>(
  items: readonly Item[],
  step: Step<Item, Result>,
  options: {
    concurrency?: number;
    /** Throws when the work is no longer wanted; asked before and after each step. */
    assertCurrent?: () => void;
  } = {},
): Promise<Result[]> {
  const { concurrency = 4, assertCurrent = () => {} } = options;
  if (!Number.isSafeInteger(concurrency) || concurrency < 1) throw new Error('Invalid task concurrency');
  const results: Result[] = [];
  const failures: unknown[] = [];
  const waiting = items.entries();

  async function work(): Promise<void> {
    while (failures.length === 0) {
      const next = waiting.next();
      if (next.done) return;
      const [index, item] = next.value;
      try {
        assertCurrent();
        results[index] = await step(item, index);
        assertCurrent();
      } catch (error) {
        failures.push(error);
      }
    }
  }

  await Promise.all(Array.from({ length: Math.min(concurrency, items.length) }, work));
  if (failures.length > 0) throw failures[0];
  return results;
}

/** Runs every item, whether or not others fail. */
export const settleWithConcurrency = <Item, Result>(
  items: readonly Item[],
  concurrency: number,
  step: Step<Item, Result>,
): Promise<PromiseSettledResult<Result>[]> =>
  runWithConcurrency(
    items,
    async (item, index): Promise<PromiseSettledResult<Result>> => {
      try {
        return { status: 'fulfilled', value: await step(item, index) };
      } catch (reason) {
        return { status: 'rejected', reason };
      }
    },
    { concurrency },
  );
