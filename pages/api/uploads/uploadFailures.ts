import { ApiRequestError, apiErrorStatus } from '../../../contracts/errors/ApiRequestError';
import { errorText, UserRefusal } from '../../../contracts/errors/customerMessage';
import { LOGIN_EXPIRED_MESSAGE } from '../../../contracts/errors/describeHttpError';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { wasNeverSent } from '../../../contracts/errors/unknownOutcome';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord } from '../../../contracts/values/records';
import { TransferTimeout } from '../transport/TransferTimeout';

/** A reply with its `data` spread over it. */
export const mergedReply = (reply: unknown): PlainRecord => ({
  ...asPlainObject(reply),
  ...asPlainObject(asPlainObject(reply).data),
});

const refusalOf = (error: unknown): PlainRecord =>
  error instanceof ApiRequestError ? mergedReply(error.payload) : {};

const failureText = (error: unknown): string => {
  const reason = recordText(refusalOf(error), ['msg', 'message', 'detail', 'reason', 'error']);
  return `${errorText(error)} ${reason}`.toLowerCase();
};

export const isLoginFailure = (error: unknown): boolean =>
  apiErrorStatus(error) === 401 || /未登录|登录状态|unauthorized/.test(failureText(error));

/** The service refused the kind; another name for it may be accepted. */
export const isKindRefused = (error: unknown): boolean =>
  /unsupported kind|invalid kind|kind[^a-z]+not (?:allowed|supported)|素材类型不支持/.test(
    failureText(error),
  );

/** The service no longer has a file that the request names. */
export const isReuploadRequired = (error: unknown): boolean =>
  refusalOf(error).error_code === 'UPLOAD_REUPLOAD_REQUIRED';

const PERMANENT_STATUSES = [400, 403, 409, 413, 415, 422];
const PERMANENT_WORDS =
  /unsupported kind|file too large|content type not allowed|格式不支持|文件过大|素材类型不支持|文件内容不匹配/;

/** A retry would fail the same way. */
export const isFinalFailure = (error: unknown): boolean =>
  error instanceof TransferTimeout ||
  isLoginFailure(error) ||
  isReuploadRequired(error) ||
  PERMANENT_STATUSES.includes(apiErrorStatus(error) ?? 0) ||
  PERMANENT_WORDS.test(failureText(error));

/** The final error of an upload. A login error is kept unchanged, so that pages recognise it. */
export function uploadFailureError(error: unknown): Error {
  if (error instanceof TransferTimeout) return error;
  // The host says what keeps it from sending, such as a full disk.
  if (wasNeverSent(error)) return new UserRefusal(errorText(error));
  const text = failureText(error);
  if (isLoginFailure(error)) {
    return error instanceof Error ? error : new UserRefusal(LOGIN_EXPIRED_MESSAGE, { reason: 'expired' });
  }
  if (isReuploadRequired(error)) return new UserRefusal('素材缺少当前账号的有效上传证明，请重新上传。');
  // Gateways refuse a large file with a page of their own, which has only the status in common.
  if (apiErrorStatus(error) === 413 || /file too large|文件过大/.test(text))
    return new UserRefusal('素材文件过大，请压缩后重试');
  if (/unsupported kind|素材类型不支持/.test(text)) return new UserRefusal('当前素材类型不支持上传');
  if (/content type not allowed|格式不支持|文件内容不匹配/.test(text)) {
    return new UserRefusal('素材格式不支持或文件内容不匹配');
  }
  const { reason } = failureMessage(error);
  const isServiceDown = reason === 'outage' || reason === 'busy';
  return new UserRefusal(`素材上传失败，请${isServiceDown ? '稍后' : '检查网络后'}重试`, { reason });
}
