import type { SignedInCall } from '../http/Call';
import type { Refusal } from '../http/refusals';

/**
 * Keeps a refused submission for its lookup, when it was refused for good. A changed price, an ended login or a
 * service in trouble leave nothing behind: the same id may still be submitted.
 */
export function rememberRefusal({ state, account, body, entry }: SignedInCall, { status }: Refusal): boolean {
  const forGood = [400, 402, 403, 422].includes(status);
  if (forGood && entry.clientRequestId) state.submissions.refuse(account, entry.clientRequestId, body);
  return forGood;
}
