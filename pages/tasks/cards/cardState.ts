import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import type { MessageReason, Tone } from '../../ui/Tone';
import { RECONNECTING } from '../legacy/legacyPageTexts';
import {
  isPoseSavedFileMissing,
  isPoseSavedWithoutPath,
  isPoseSaveUnconfirmed,
} from '../pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../records/GenerationTask';
import { recordMessage } from '../records/recordMessage';
import { REQUEST_NOT_FOUND } from '../records/requestStage';
import { publicImageTaskStatus, publicTaskStatus } from '../records/taskDisplay';
import { chargedSoFar, isCancelledUnsent, isQueued, isRefundedImage, withPointsNote } from './cardPoints';

/**
 * A request's state for the user: in progress (`running`, `saving`), outcome being checked (`checking`), unsent
 * and waiting for the user (`waiting`), generated but not saved (`unsaved`), needing manual review (`stopped`), or
 * ended.
 */
export type CardStep =
  'running' | 'saving' | 'checking' | 'waiting' | 'unsaved' | 'stopped' | 'done' | 'failed' | 'cancelled';

export interface CardState {
  step: CardStep;
  word: string;
  tone: Tone;
  /** Detail beside the label; often empty. */
  message: string;
  /** Of the message. */
  reason?: MessageReason;
}

const TONES: Record<CardStep, Tone> = {
  running: 'working',
  saving: 'working',
  checking: 'working',
  waiting: 'warning',
  unsaved: 'error',
  stopped: 'neutral',
  done: 'success',
  failed: 'error',
  cancelled: 'neutral',
};

/** Statuses of a request whose outcome is still open, including those that contain "failed". */
const CHECKING =
  /待核对|待恢复|查询暂不可用|查询暂缓|正在查询已受理任务|服务端正在核对|提交待确认|(?:查询|恢复|连接).*失败/;
const QUERY_PAUSED = /^(?:提交状态查询暂不可用|状态查询暂缓|状态查询暂不可用|任务回执待核对)$/;

/** The service has the request, but doesn't know yet whether the model accepted it. */
const isReceiptUnderReview = (task: GenerationTask): boolean =>
  task.generationSubmissionState === 'support_required' && task.status === '任务回执待核对' && isQueued(task);

function stoppedWord({ status, details }: GenerationTask): string {
  if (status !== '提交已停止等待') return '结果待核查';
  if (details?.legacyLookupTerminal === 'failed_pre_upstream') return '提交未成功';
  return details?.legacyLookupEvidence === 'not_found' ? '原请求待核查' : '结果待核查';
}

/** The v2 runner replaces the first two words as soon as nothing is about to send the request. */
const SUBMITTING = /^(?:准备生成|准备提交|提交中)$/;

const wrongCountMessage = ({
  outputCount,
  generationOriginalResultImages: results,
}: GenerationTask): string =>
  `原请求 ${outputCount || 1} 张，服务端返回 ${results?.length ?? 0} 张；请人工核查。`;

/** States that only outfit and pose cards have. Their runner supplies the messages. */
function batchCardState(task: GenerationTask): [CardStep, word: string, message: string] | undefined {
  const { page, status = '', message = '', taskId, details } = task;
  if (page === 'outfit_batch' && status === '待保存结果') return ['saving', '保存中', ''];
  if (page !== 'pose_generation') return undefined;
  const confirmed = details?.legacyLastConfirmedStatus;
  if (isPoseSavedFileMissing(task)) return ['unsaved', '文件已清理', message];
  if (isPoseSaveUnconfirmed(task)) return ['unsaved', status, message];
  if (isPoseSavedWithoutPath(task)) return ['stopped', status, message];
  if (status === '保存待核查') return ['checking', status, message];
  if (status === '待保存结果') return ['saving', status, ''];
  if (status === '结果待核查' && confirmed === 'submission_unknown')
    return ['checking', '等待回执确认', '正在核对原任务，费用会随回执更新。'];
  if (status === '结果待核查') return ['stopped', status, wrongCountMessage(task)];
  if (status === '已取消等待' && details?.localTrackingCancellation === 'user_requested')
    return ['stopped', '本地等待已停止', message];
  if (confirmed === 'timeout_refunded' && isTaskFailed(status))
    return ['failed', '回执超时，已退款', '已退回预扣点数，实际扣费 0 点。'];
  if (taskId || task.generationSubmissionState !== 'unconfirmed') return undefined;
  if (isTaskFailed(status)) return details?.replaySourceTaskId ? undefined : ['failed', status, message];
  return SUBMITTING.test(status) ? ['running', '正在提交', ''] : ['waiting', '待手动继续', ''];
}

export function cardState(task: GenerationTask): CardState {
  const { page, status = '', taskId, generationSubmissionState: submission } = task;
  const word = page === 'video' ? publicTaskStatus(status) : publicImageTaskStatus(status);
  const state = (step: CardStep, text: string, told = recordMessage(task).text) => {
    const message = told === text ? '' : told;
    return { step, word: text, tone: TONES[step], message, reason: recordMessage(task).reason };
  };

  if (isCancelledUnsent(task)) return state('cancelled', word);
  const batchState = batchCardState(task);
  if (batchState) return state(...batchState);
  if (isReceiptUnderReview(task)) {
    return page === 'multi_image'
      ? state('checking', '生成中', `${chargedSoFar(task)}正在查询原任务结果`)
      : state('checking', '回执待核对', `${chargedSoFar(task)}原任务已保留，结果待确认，请勿重复生成`);
  }
  if (QUERY_PAUSED.test(status)) return state('checking', word, '暂未取得结果，任务已保留');
  if (submission === 'support_required' || status === '结果待核查') {
    return state('stopped', stoppedWord(task));
  }
  if (CHECKING.test(status)) {
    return submission === 'unknown' && !taskId
      ? state('checking', '提交待确认', unconfirmedMessage(task))
      : // Nothing has failed as long as the client goes on asking.
        state('checking', word === '生成失败' ? '正在恢复连接' : word);
  }
  if (status === '待确认报价' || status === '报价变化') return state('waiting', word);
  if (status === '保存中') return state('saving', '保存中');
  if (/保存.*失败/.test(status)) return state('unsaved', word, failureText(task));
  if (status === '部分完成' || status === '部分成功') return { ...state('done', status), tone: 'warning' };
  if (isTaskDone(status)) return state('done', word);
  if (isRefundedImage(task)) return state('failed', '生成失败，已退款', '已退款，实扣 0 点。');
  if (isTaskFailed(status)) return state('failed', word, withPointsNote(failureText(task), task));
  return state(task.message?.startsWith(RECONNECTING) ? 'checking' : 'running', word);
}

/** The unchanged form stays blocked by this request, so the message explains how to continue. */
const unconfirmedMessage = ({ message }: GenerationTask): string =>
  message === REQUEST_NOT_FOUND
    ? `${REQUEST_NOT_FOUND}。改动任意一项，即可重新生成`
    : '尚未取得任务号，系统会继续检查原请求，请勿重复提交';

function failureText(task: GenerationTask): string {
  const { status, message, taskId, generationSubmissionState } = task;
  const isRejected = generationSubmissionState === 'rejected' && status === '提交失败' && !taskId;
  if (isRejected && message === '任务未受理，可重新提交') {
    return '本次提交已结束，未取得任务号。请凭原请求编号核查。';
  }
  return recordMessage(task).text;
}
