/** The code by which the system, or we, name a failure; "" when it has none. */
export const errorCode = (error: unknown): string =>
  error instanceof Error && 'code' in error ? String(error.code) : '';

export const codedError = (code: string, message: string): Error =>
  Object.assign(new Error(message), { code });
