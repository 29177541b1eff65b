import { asksToWait, customerMessage } from '../../../contracts/errors/customerMessage';
import {
  isTaskUnavailable,
  SERVICE_UNAVAILABLE_MESSAGE,
  taskUnavailableMessage,
} from '../../../contracts/errors/describeHttpError';
import { GENERIC_FAILURE_MESSAGE } from '../../../contracts/errors/safeUserMessage';
import { isTaskDone, isTaskFailed } from '../../../contracts/errors/taskStatusWords';
import { contentFieldText, recordText } from '../../../contracts/values/fieldText';
import {
  formatExactPoints,
  formatVideoEstimatedPoints,
  hasPointValue,
  isZeroPointValue,
} from '../../../contracts/values/points';
import {
  resultUrlsFromResponse,
  standardDataRecord,
  TASK_STATUS_CODE_FIELDS,
  TASK_STATUS_FIELDS,
  taskProgressFromResponse,
  taskStatusFromResponse,
} from '../../api/taskReply';
import type { TaskStatus } from './requestStage';
import {
  type ProgressKind,
  simulatedTaskProgress,
  unfinishedProgressLimit,
  waitedText,
} from './simulatedProgress';

const SUBMISSION_LABELS: { readonly [status: string]: string } = {
  报价中: '准备中',
  待确认报价: '等待继续生成',
  报价变化: '价格已更新',
  报价失败: '费用校验失败',
  已放弃报价: '已取消',
  已取消报价: '已取消',
  已取消等待: '本地等待已停止',
  提交已停止等待: '结果待核查',
  待保存结果: '结果待保存',
  提交状态查询暂不可用: '结果待确认',
  状态查询暂缓: '结果待确认',
  状态查询暂不可用: '结果待确认',
  任务回执待核对: '结果待确认',
};

/** The client looks the request up by itself, so its user has nothing to restore or to check. */
const lookupLabel = (status: string): string => (/核对|待恢复/.test(status) ? '正在恢复连接' : status);

export const submissionStatusLabel = (status: string): string =>
  SUBMISSION_LABELS[status] ?? lookupLabel(status);

/** The status that is stored for a word of the service. */
export function statusFromService(word: string): TaskStatus {
  if (isTaskDone(word)) return '生成完成';
  if (isTaskFailed(word)) return '生成失败';
  if (/queue|pending|排队/i.test(word)) return '排队中';
  return /upload|上传/i.test(word) ? '上传处理中' : '生成中';
}

const QUOTE_WORDS = /^(?:报价中|待确认报价|报价变化|报价失败|已放弃报价|已取消报价|已取消生成)$/;

/** The word for a status that users see, whoever wrote it: the service or a page. */
export function publicTaskStatus(status: string): string {
  const word = lookupLabel(status);
  if (word !== status || QUOTE_WORDS.test(status)) return word;
  if (status.includes('保存') && status.includes('失败'))
    return status.includes('部分') ? '保存部分失败' : '保存失败';
  return statusFromService(status);
}

const SUBMISSION_WORDS =
  /^(?:准备中|费用校验中|费用校验失败|提交中|价格已更新|已取消|等待继续生成|正在查询已受理任务)$/;

/** The same for image tasks, whose submission has steps of its own. */
export function publicImageTaskStatus(status: string): string {
  const label = submissionStatusLabel(status);
  return label !== status || SUBMISSION_WORDS.test(label) ? label : publicTaskStatus(status);
}

/** The message shown for a failed reply. */
export function publicTaskFailureMessage(reply: unknown): string {
  const data = standardDataRecord(reply);
  const read = (fields: readonly string[]) => recordText(data, fields) || recordText(reply, fields);
  const code = read(TASK_STATUS_CODE_FIELDS);
  const text = recordText(data, ['message']) || recordText(reply, ['reason', 'msg', 'detail', 'error']);
  if (code === '503') return SERVICE_UNAVAILABLE_MESSAGE;
  if (!asksToWait(text) && isTaskUnavailable([read(TASK_STATUS_FIELDS), code, text].join('\n')))
    return taskUnavailableMessage;
  if (/^生成失败或超时，预扣积分已返还。?$/.test(text)) return '生成失败，预扣积分已返还。';
  const message = customerMessage(text || '生成失败');
  return message === GENERIC_FAILURE_MESSAGE ? '生成失败，请稍后重试' : message;
}

export const publicTaskCode = (taskId = ''): string => (taskId ? `任务尾号 ${taskId.slice(-6)}` : '');

/** The progress of a status word that comes without one. */
export function statusProgress(status: string, fallback = 45): number {
  if (isTaskDone(status) || isTaskFailed(status)) return 100;
  if (status.includes('上传')) return 25;
  if (status.includes('提交')) return 40;
  return status.includes('排队') ? 50 : fallback;
}

/** Only an outcome reads as 100, or a result that is already there. */
export function displayTaskProgress(reply: unknown, polls: number, kind: ProgressKind = 'image'): number {
  const status = taskStatusFromResponse(reply);
  if (isTaskDone(status) || isTaskFailed(status)) return 100;
  const told = Math.round(taskProgressFromResponse(reply) ?? 0);
  const progress = Math.max(told, simulatedTaskProgress(polls, kind));
  const hasResult = resultUrlsFromResponse(reply).length > 0;
  return hasResult ? progress : Math.min(progress, unfinishedProgressLimit(kind));
}

const BUSY_MESSAGES = {
  image: [
    'AI理解中，正在分析商品素材',
    '正在读取提示词，整理生成要求',
    '正在匹配商品结构与画面布局',
    '正在规划文案与视觉层级',
    '正在生成高清大图，请保持软件开启',
    '正在校验生成结果',
  ],
  video: [
    '正在解析视频脚本',
    '正在整理镜头节奏',
    '正在匹配参考画面',
    '正在创建视频任务',
    '正在等待生成队列',
    '正在生成视频画面',
  ],
};

/** From this poll on, the waiting time is shown. */
const LONG_WAIT_POLLS = 8;

/** The line under a running task. */
export function publicGenerationProgressDetail(
  reply: unknown,
  polls: number,
  kind: ProgressKind = 'image',
): string {
  const status = taskStatusFromResponse(reply);
  if (isTaskFailed(status)) return publicTaskFailureMessage(reply);
  if (isTaskDone(status) || resultUrlsFromResponse(reply).length > 0) {
    return `${kind === 'video' ? '视频' : ''}生成完成，正在准备本地预览`;
  }
  const phrases = BUSY_MESSAGES[kind];
  const phrase = phrases[Math.max(0, Math.round(polls) - 1) % phrases.length];
  const wait = polls >= LONG_WAIT_POLLS ? `，${waitedText(polls)}，仍在自动查询` : '';
  const percent = Math.min(99, Math.max(1, displayTaskProgress(reply, polls, kind)));
  return `${phrase}${wait} ${percent}%`;
}

const CHARGE_UNKNOWN = '最终扣点以服务端确认为准';

/** What a task has cost. Only the service's own figure counts; videos show their estimate until it comes. */
export function taskPointDisplay(
  status: string,
  charged: unknown,
  estimated: unknown,
  isVideo = false,
  isCancelledQuote = false,
): string {
  const isFree = !hasPointValue(charged) || isZeroPointValue(charged);
  if (isTaskFailed(status) && isZeroPointValue(charged)) return '未扣点';
  if (isCancelledQuote && isFree) return '未扣点';
  if (!hasPointValue(charged)) return isVideo ? formatVideoEstimatedPoints(estimated) : CHARGE_UNKNOWN;
  const isAmount = Number(contentFieldText(charged)) >= 0;
  return isVideo || isAmount ? formatExactPoints(charged) : CHARGE_UNKNOWN;
}
