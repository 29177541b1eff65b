/*
 * Words a failed video task for the user without showing the service's internal routing. A fixed
 * text for a missing right or a closed channel comes first, then a general failure text if the
 * error mentions routing. Only what is left gets the ordinary wording, and that is tested for
 * routing words once more.
 */
import { httpStatusOf } from './ApiRequestError';
import { collectErrorTexts, errorPayloadOrSelf, permissionErrorCode } from './errorPayload';
import { failureMessage } from './failureMessage';
import { GENERIC_FAILURE_MESSAGE } from './safeUserMessage';

const VIDEO_PERMISSION_DENIED_MESSAGE = '当前账号没有视频生成功能权限';
const VIDEO_CHANNEL_UNAVAILABLE_MESSAGE = '视频生成通道暂时不可用，积分已返还，请稍后重试';
const VIDEO_CHANNEL_NOT_CONFIGURED_MESSAGE = '视频生成通道尚未配置';

const MESSAGE_OF_CODE: Record<string, string> = {
  account_permission_denied: VIDEO_PERMISSION_DENIED_MESSAGE,
  processor_not_configured: VIDEO_CHANNEL_NOT_CONFIGURED_MESSAGE,
  upstream_permission_denied: VIDEO_CHANNEL_UNAVAILABLE_MESSAGE,
  upstream_failed: VIDEO_CHANNEL_UNAVAILABLE_MESSAGE,
};

/** The fixed text for a missing right or a closed channel; the service may also send these texts itself. */
export function videoPermissionMessage(error: unknown): string {
  const texts = collectErrorTexts(error).map((text) => text.trim());
  // A text has to equal one of these messages after trimming; a longer sentence that contains one
  // doesn't count. If several were sent, the first in this order wins.
  const sent = [
    VIDEO_PERMISSION_DENIED_MESSAGE,
    VIDEO_CHANNEL_UNAVAILABLE_MESSAGE,
    VIDEO_CHANNEL_NOT_CONFIGURED_MESSAGE,
  ].find((message) => texts.includes(message));
  if (sent) return sent;
  const status = httpStatusOf(error);
  // The code goes before the status: processor_not_configured with a 503 still gives the text for
  // a channel that isn't configured. An empty result means that no fixed text applies, and the
  // caller tests for that.
  return (
    MESSAGE_OF_CODE[permissionErrorCode(error)] ??
    (status === 502 || status === 503 ? VIDEO_CHANNEL_UNAVAILABLE_MESSAGE : '')
  );
}

/** Whether an error mentions the service's internal routing, which means nothing to users. */
export const mentionsUpstreamRouting = (error: unknown): boolean =>
  collectErrorTexts(error).some((text) =>
    /upstream|provider|channel|supplier|vendor|internal route|route group|permission|forbidden|供应商|分组|渠道|上游|权限/i.test(
      text,
    ),
  );

const VIDEO_FAILED = '视频生成失败，请稍后重试';

/** `describeTaskReply` words the reply of a failed task. */
export function publicVideoFailureMessage(
  error: unknown,
  describeTaskReply: (reply: unknown) => string,
): string {
  // This has to run before the routing check. VIDEO_PERMISSION_DENIED_MESSAGE itself contains 权限,
  // which that check matches, so the user would lose the precise reason.
  const permission = videoPermissionMessage(error);
  if (permission) return permission;
  if (mentionsUpstreamRouting(error)) return VIDEO_FAILED;
  const payload = errorPayloadOrSelf(error);
  const message = payload instanceof Error ? failureMessage(payload).text : describeTaskReply(payload);
  // The wording step can bring in words that the collected texts did not have, hence the second
  // check. A generic sentence is replaced by the one that at least names the video.
  return mentionsUpstreamRouting(message) || message === GENERIC_FAILURE_MESSAGE ? VIDEO_FAILED : message;
}
