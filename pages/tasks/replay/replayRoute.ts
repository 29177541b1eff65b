import { failureMessage, withoutFullStop } from '../../../contracts/errors/failureMessage';
import { resultUrlsFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import type { LegacyPageApi, LegacyPageRoute } from '../legacy/legacyPageRequest';
import { displayTaskProgress, statusFromService } from '../records/taskDisplay';
import { saveOutcomeMessage } from '../saving/saveResults';

/** The request options of a regeneration: one result, saved unchanged, with its own texts. */
export const replayRoute = <Api extends Partial<LegacyPageApi>>(
  api: Api,
): Omit<LegacyPageRoute, 'api'> & { api: Api } => ({
  api,
  expectedResults: 1,
  pictures: resultUrlsFromResponse,
  words: {
    notStored: '新请求未能完整保存，本次没有提交',
    unconfirmed: (error) =>
      error
        ? {
            status: '等待恢复',
            message: `${withoutFullStop(failureMessage(error).text)}；新请求已保留，请勿重复提交`,
          }
        : { status: '提交待确认', progress: 45, message: '提交结果待确认，请勿重复点击' },
    accepted: () => ({ status: '生成中', progress: 45, message: '新任务已受理，正在生成' }),
    polled: (reply, polls) => ({
      status: statusFromService(taskStatusFromResponse(reply)),
      progress: displayTaskProgress(reply, polls),
    }),
    interrupted: (reason) => ({
      status: '等待恢复',
      message: `${withoutFullStop(reason)}；不会自动再次提交`,
    }),
    saved: (outcome) => ({ message: saveOutcomeMessage(outcome) }),
  },
});
