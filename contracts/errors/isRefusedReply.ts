import { isSuccessCode } from '../values/isSuccessCode';
import { asPlainObject } from '../values/records';

/**
 * Whether the service has refused a request although its answer has status 200. Not for tasks: one that has failed was
 * accepted, and may say `success: false` too.
 */
export function isRefusedReply(reply: unknown): boolean {
  const { code, success, data } = asPlainObject(reply);
  return !isSuccessCode(code) || success === false || asPlainObject(data).success === false;
}
