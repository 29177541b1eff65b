import { errorCode } from '../files/errorCode';

/** The error code for a request that found no connection. */
export const notConnected = 'not-connected';

const CERTIFICATE_CODES = /CERT|UNABLE_TO_VERIFY_LEAF_SIGNATURE/;

/** Whether a request failed because the server's certificate isn't trusted, which is checked before anything is sent. */
export function isUntrusted(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error.cause ? isUntrusted(error.cause) : CERTIFICATE_CODES.test(errorCode(error));
}

/** Whether a request failed before it had a connection. Nothing of it can have reached the service. */
export function neverConnected(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  if (error.cause) return neverConnected(error.cause);
  // One error for each address of the name.
  if (error instanceof AggregateError) return error.errors.every(neverConnected);
  const { code, syscall } = error as NodeJS.ErrnoException;
  return (
    code === 'UND_ERR_CONNECT_TIMEOUT' ||
    syscall === 'connect' ||
    syscall === 'getaddrinfo' ||
    isUntrusted(error)
  );
}
