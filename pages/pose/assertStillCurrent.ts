import { UserRefusal } from '../../contracts/errors/customerMessage';

/** The account or the page changed while an operation was waiting. */
export class PoseScopeChangedError extends UserRefusal {
  constructor() {
    super('账号或页面已切换');
  }
}

export function assertStillCurrent(isCurrent: () => boolean): void {
  if (!isCurrent()) throw new PoseScopeChangedError();
}

/** Runs a step only while current, and discards its result when that changed meanwhile. */
export async function whileCurrent<Result>(
  isCurrent: () => boolean,
  step: () => Promise<Result>,
): Promise<Result> {
  assertStillCurrent(isCurrent);
  const result = await step();
  assertStillCurrent(isCurrent);
  return result;
}
