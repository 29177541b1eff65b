import type { MessageReason, Tone } from '../../ui/Tone';
import { RECONNECTING } from '../legacy/legacyPageTexts';
import {
  isPoseSavedFileMissing,
  isPoseSavedWithoutPath,
  isPoseSaveUnconfirmed,
} from '../pose-receipts/poseTerminalReceipts';
import type { GenerationTask } from '../records/GenerationTask';
import { recordMessage } from '../records/recordMessage';
import { isPartlyMade, NEVER_ARRIVED, type RequestStage, stageOf } from '../records/requestStage';
import { publicImageTaskStatus, publicTaskStatus } from '../records/taskDisplay';
import { chargedSoFar, isQueued, isRefundedImage, withPointsNote } from './cardPoints';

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

/** Statuses of an open request that the client asks about, and gets no answer. */
const CHECKING = /待核对|待恢复|查询暂|正在查询已受理任务|服务端正在核对|提交待确认|(?:查询|恢复|连接).*失败/;
const QUERY_PAUSED = /查询暂|^任务回执待核对$/;

const wrongCountMessage = ({
  outputCount,
  generationOriginalResultImages: results,
}: GenerationTask): string =>
  `原请求 ${outputCount || 1} 张，服务端返回 ${results?.length ?? 0} 张；请人工核查。`;

type Shown = [CardStep, word: string, message?: string];

/** States that only outfit and pose cards have. Their runner supplies the messages. */
function batchCardState(task: GenerationTask, stage: RequestStage): Shown | undefined {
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
  if (confirmed === 'timeout_refunded' && stage === 'failed')
    return ['failed', '回执超时，已退款', '实际扣费 0 点。'];
  if (taskId || task.generationSubmissionState !== 'unconfirmed') return undefined;
  if (stage === 'failed') return details?.replaySourceTaskId ? undefined : ['failed', status, message];
  // The v2 runner replaces the first two words as soon as nothing is about to send the request.
  const isSending = status === '准备生成' || status === '准备提交' || status === '提交中';
  return isSending ? ['running', '正在提交', ''] : ['waiting', '待手动继续', ''];
}

function reviewState(task: GenerationTask): Shown {
  // The service has the request, but doesn't know yet whether the model accepted it.
  const isReceiptOpen = task.generationSubmissionState === 'support_required' && isQueued(task);
  if (!isReceiptOpen) return ['stopped', '结果待核查'];
  return task.page === 'multi_image'
    ? ['checking', '生成中', `${chargedSoFar(task)}正在查询原任务结果`]
    : ['checking', '回执待核对', `${chargedSoFar(task)}原任务已保留，结果待确认，请勿重复生成`];
}

function openState(task: GenerationTask, stage: RequestStage, word: string): Shown {
  const { status = '', message } = task;
  if (QUERY_PAUSED.test(status)) return ['checking', word, '暂未取得结果，任务已保留'];
  if (!CHECKING.test(status)) return [message?.startsWith(RECONNECTING) ? 'checking' : 'running', word];
  return stage === 'unanswered'
    ? ['checking', '提交待确认', '尚未取得任务号，系统会继续检查原请求，请勿重复提交']
    : // Nothing has failed as long as the client goes on asking.
      ['checking', word === '生成失败' ? '正在恢复连接' : word];
}

function failedState(task: GenerationTask, word: string): Shown {
  if (isRefundedImage(task)) return ['failed', '生成失败，已退款', '实扣 0 点。'];
  const isStopped = task.generationSubmissionState === 'support_required';
  const text = failureText(task);
  const reason = text === word ? '' : text;
  return ['failed', isStopped ? '提交未成功' : word, withPointsNote(reason, task)];
}

function shownState(task: GenerationTask, word: string): Shown {
  const stage = stageOf(task);
  const { status = '' } = task;
  const batchState = stage === 'cancelled' ? undefined : batchCardState(task, stage);
  if (batchState) return batchState;
  switch (stage) {
    case 'waiting':
      return status.endsWith('失败') ? failedState(task, word) : ['waiting', word];
    case 'missing':
      // Whatever its record says.
      return ['stopped', '请求未送达', NEVER_ARRIVED];
    case 'saving':
      return ['saving', status === '保存中' ? status : word];
    case 'unsaved':
      return ['unsaved', word, failureText(task)];
    case 'saved':
      return ['done', isPartlyMade(task) ? status : word];
    case 'failed':
      return failedState(task, word);
    case 'cancelled':
      return ['cancelled', word];
    case 'review':
      return reviewState(task);
    default:
      return openState(task, stage, word);
  }
}

export function cardState(task: GenerationTask): CardState {
  const { page, status = '' } = task;
  const { text, reason } = recordMessage(task);
  const [step, word, told = text] = shownState(
    task,
    page === 'video' ? publicTaskStatus(status) : publicImageTaskStatus(status),
  );
  const tone = step === 'done' && word === status ? 'warning' : TONES[step];
  return { step, word, tone, message: told === word ? '' : told, reason };
}

/** The state in one sentence, which says nothing twice. */
export const stateText = ({ word, message }: Pick<CardState, 'word' | 'message'>): string =>
  message.includes(word) ? message : [word, message].filter(Boolean).join('，');

/** Of a failed task whose picture has been made since: nothing is left to do about it. */
export const MADE_AGAIN: CardState = { step: 'cancelled', word: '已重新生成', tone: 'neutral', message: '' };

function failureText(task: GenerationTask): string {
  const { status, message, taskId, generationSubmissionState } = task;
  const isRejected = generationSubmissionState === 'rejected' && status === '提交失败' && !taskId;
  if (isRejected && message === '任务未受理，可重新提交') {
    return '本次提交已结束，未取得任务号。请凭原请求编号核查。';
  }
  return recordMessage(task).text;
}
