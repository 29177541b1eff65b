/** Lets a few steps run at a time; the others wait their turn. A step that fails makes room like any other. */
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
