/** The error code for a request that found no connection. */
export const notConnected = 'not-connected';

/** Whether a request failed before it had a connection. Nothing of it can have reached the service. */
export function neverConnected(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  if (error.cause) return neverConnected(error.cause);
  // One error for each address of the name.
  if (error instanceof AggregateError) return error.errors.every(neverConnected);
  const { code, syscall } = error as NodeJS.ErrnoException;
  return code === 'UND_ERR_CONNECT_TIMEOUT' || syscall === 'connect' || syscall === 'getaddrinfo';
}
