import { customerMessage, errorText } from './customerMessage';
import { DEVICE_REPLACED_MESSAGE, isDeviceReplacedText, LOGIN_EXPIRED_MESSAGE } from './describeHttpError';

/** Whether an error means that the login has ended, including a takeover by another device. */
export function isLoginExpiredError(error: unknown): boolean {
  const message = customerMessage(error);
  return message === DEVICE_REPLACED_MESSAGE || /登录状态已失效|请重新登录/.test(message);
}

export const loginExpiredNotice = (error: unknown): string =>
  isDeviceReplacedText(errorText(error)) ? DEVICE_REPLACED_MESSAGE : LOGIN_EXPIRED_MESSAGE;

/** The regular login check also ends the login when another device took it over. */
export const shouldLogoutForSessionCheck = (error: unknown): boolean =>
  isDeviceReplacedText(errorText(error)) || /登录状态已失效|请重新登录|未登录/.test(errorText(error));
