/** Limits how many steps run at a time. A failed step frees its slot too. */
export function createLimiter(atOnce: number) {
  const waiting: (() => void)[] = [];
  let running = 0;
  return async function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    if (running < atOnce) running += 1;
    else await new Promise<void>((begin) => waiting.push(begin));
    try {
      return await step();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running -= 1;
    }
  };
}
