import { errorCode } from '../files/errorCode';

/** The error code for a request that found no connection. */
export const notConnected = 'not-connected';

const CERTIFICATE_CODES = /CERT|UNABLE_TO_VERIFY_LEAF_SIGNATURE/;

/** Whether a request failed because the server's certificate isn't trusted, which is checked before anything is sent. */
export function isUntrusted(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error.cause ? isUntrusted(error.cause) : CERTIFICATE_CODES.test(errorCode(error));
}

/** The words for a proxy's refusal and for a cut handshake, whose codes also stand for failures after sending. */
const UNCONNECTED = /^Proxy response \(\d+\)|before secure TLS connection was established$/;

/** Whether a request failed before it had a connection. Nothing of it can have reached the service. */
export function neverConnected(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const { code, syscall } = error as NodeJS.ErrnoException;
  // The proxy hung up; its cause reads like a cut connection.
  if (code === 'UND_ERR_PRX_CONN') return true;
  if (error.cause) return neverConnected(error.cause);
  // One error for each address of the name.
  if (error instanceof AggregateError) return error.errors.every(neverConnected);
  return (
    code === 'UND_ERR_CONNECT_TIMEOUT' ||
    UNCONNECTED.test(error.message) ||
    syscall === 'connect' ||
    syscall === 'getaddrinfo' ||
    isUntrusted(error)
  );
}
