import { failureMessage } from './failureMessage';

/** Whether an error means that the login has ended, including a takeover by another device. */
export const isLoginExpiredError = (error: unknown): boolean => failureMessage(error).reason === 'expired';
