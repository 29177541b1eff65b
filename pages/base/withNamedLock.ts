/** Runs one step at a time under a name, also when several windows ask for it. */
export const withNamedLock = <Result>(name: string, step: () => Promise<Result>): Promise<Result> =>
  navigator.locks.request(name, step);
