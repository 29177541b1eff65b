import { ensure, ensureRequestId } from './ensure';

// Keep one form from being submitted twice. The caller owns the lock, the set and the identity.

export interface SubmitLock {
  locked: boolean;
}

export interface RequestIdentity {
  /** The form's essential fields, serialised. */
  signature: string;
  clientRequestId: string;
}

/** False when it is already held. */
export function acquireSubmitLock(lock: SubmitLock): boolean {
  if (lock.locked) return false;
  lock.locked = true;
  return true;
}

export function releaseSubmitLock(lock: SubmitLock): void {
  lock.locked = false;
}

function ensureSignature(signature: string): string {
  ensure(signature.trim(), 'signature_required');
  return signature.trim();
}

/** False when the same form is already in flight. */
export function claimSubmitSignature(inFlight: Set<string>, signature: string): boolean {
  const key = ensureSignature(signature);
  if (inFlight.has(key)) return false;
  inFlight.add(key);
  return true;
}

export function releaseSubmitSignature(inFlight: Set<string>, signature: string): void {
  inFlight.delete(signature.trim());
}

/** A repeated form keeps its request id, so that the service recognises it and charges once. */
export function requestIdentityForSignature(
  previous: RequestIdentity | null | undefined,
  signature: string,
  mint: () => string,
): RequestIdentity {
  const key = ensureSignature(signature);
  if (previous?.signature === key && previous.clientRequestId.trim()) return previous;
  return { signature: key, clientRequestId: ensureRequestId(mint()) };
}
