/** An error's `code`, or "" when it has none. */
export const errorCode = (error: unknown): string =>
  error instanceof Error && 'code' in error ? String(error.code) : '';

export const codedError = (code: string, message: string): Error =>
  Object.assign(new Error(message), { code });
