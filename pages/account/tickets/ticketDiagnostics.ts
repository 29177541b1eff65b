/*
 * Writes the text blocks that tell support what went wrong: the summary of a failed task, the
 * service's last word on it, and the local log. Blocks are lists of lines in which a missing value
 * gives '' and is dropped by `joinLines`. The failure texts of a reply are gathered by walking
 * through it and are masked by `sanitizeTicketDiagnosticText` on the way.
 * `failedTaskTicketContent` puts the service's block under its own lines, while the local log is
 * built apart and added by the caller.
 */
import { contentFieldText } from '../../../contracts/values/fieldText';
import { formatExactPoints } from '../../../contracts/values/points';
import { record } from '../../../contracts/values/records';
import { SECRET_SHAPES } from '../../../contracts/values/secretShapes';
import type { AccountSession } from '../../api/AccountSession';
import { clientVersion } from '../../api/clientVersion';
import { limitTicketText } from '../../api/limitTicketText';
import { getDeviceId } from '../../api/rememberedLogin';
import { taskIdFromResponse, taskProgressFromResponse, taskStatusFromResponse } from '../../api/taskReply';
import { publicTaskCode } from '../../tasks/records/taskDisplay';

/** The summary of a stored task in a ticket. */
export interface TicketTask {
  /**
   * The local id, by which a ticket is matched to its task; `taskId` is the one given by the
   * service and may be missing.
   */
  id: string;
  taskId?: string;
  title?: string;
  workspace?: string;
  status?: string;
  progress?: number;
  message?: string;
  outputCount?: string | number;
  estimatedPoints?: string;
  chargedPoints?: string;
  outputDir?: string;
  updatedAt?: string;
}

/** How the task pages word a reply, so that a ticket says what the user saw. */
export interface TaskWording {
  publicTaskStatus: (status: string) => string;
  publicTaskFailureMessage: (reply: unknown) => string;
}

/**
 * Types outside this list never get the local log, whatever the form says.
 */
const TYPES_WITH_LOG = ['software_bug', 'generation_failed', 'billing_abnormal', 'login_device_limited'];

export const ticketNeedsDiagnosticLog = (type: string): boolean => TYPES_WITH_LOG.includes(type);

const HIDDEN = '<redacted>';

/** A value may be quoted, with escaped quotes when JSON is nested in a JSON string. */
const SECRETS: readonly (readonly [RegExp, string])[] = [
  ...SECRET_SHAPES,
  [
    /(token|password|secret|jwt|code)(?:\\*["'])?\s*[:=]\s*(?:(\\*["']).*?(?:(?<!\\)\2|$)|[^\s,}]+)/gis,
    `$1=${HIDDEN}`,
  ],
  [/(\\*)"prompt\1"\s*:\s*\1".*?(?:(?<!\\)\1"|$)/gis, `"prompt":"${HIDDEN}"`],
  [/https?:\/\/[^\s"'，。]*/gi, '<url>'],
];

/** Credentials and user content are removed before support sees them. */
export const sanitizeTicketDiagnosticText = (text: string): string =>
  SECRETS.reduce((masked, [pattern, shown]) => masked.replace(pattern, shown), text).trim();

const diagnosticErrorKeys = new Set([
  ...['message', 'reason', 'msg', 'error', 'detail', 'status_message', 'statusMessage'],
  ...['failure_reason', 'failureReason', 'request_id', 'requestId', 'status_code', 'statusCode'],
  ...['http_status', 'httpStatus', 'upstream_status', 'upstreamStatus', 'raw_code', 'rawCode'],
  ...['provider', 'channel', 'traceid', 'trace_id', 'traceId'],
]);
/**
 * The reply itself is level 0, and an array takes up a level like an object. In `{ errors: [{
 * detail: 'x' }] }` the text is at level 3; anything below level 5 is ignored, which also bounds
 * the recursion.
 */
const DEEPEST_LEVEL = 5;
const LONGEST_TEXT = 600;

/** The short failure texts found anywhere in a reply. */
export function collectDiagnosticTexts(value: unknown, depth = 0, field = ''): string[] {
  if (depth > DEEPEST_LEVEL) return [];
  // Items inherit the name of their array, so the strings in `message: ['a', 'b']` count as
  // messages.
  if (Array.isArray(value)) return value.flatMap((item) => collectDiagnosticTexts(item, depth + 1, field));
  const fields = record(value);
  if (fields) {
    return Object.entries(fields).flatMap(([name, inner]) => collectDiagnosticTexts(inner, depth + 1, name));
  }
  // The key chooses the value but isn't passed to the masking. So 500 under `status_code` stays
  // readable, while a text 'status_code: 500' would have its number hidden.
  const text = diagnosticErrorKeys.has(field) ? sanitizeTicketDiagnosticText(contentFieldText(value)) : '';
  // A longer text is left out whole, not cut. The length is taken after masking.
  return text !== '' && text.length <= LONGEST_TEXT ? [text] : [];
}

const line = (label: string, value: unknown, unit = ''): string => {
  // Emptiness is tested on the text and not on the value, which lets a number such as 0 have its
  // own line.
  const text = contentFieldText(value);
  return text === '' ? '' : `- ${label}：${text}${unit}`;
};

const joinLines = (lines: readonly string[]): string => lines.filter(Boolean).join('\n');

/**
 * Keeps odd figures from the service within 0 to 100: -5 gives 0, 140 gives 100 and 99.6 is
 * rounded to 100.
 */
const clampedProgress = (progress: number): number => Math.round(Math.min(100, Math.max(0, progress)));

/** The task's status on the service when the ticket is written. */
export function taskFailureDiagnosticBlock(
  reply: unknown,
  wording: TaskWording,
  heading = '服务端任务诊断',
): string {
  const progress = taskProgressFromResponse(reply);
  const failure = sanitizeTicketDiagnosticText(wording.publicTaskFailureMessage(reply));
  // The sentence that the user saw goes first, so it survives the cut to six lines below. The set
  // drops repeats, which are common as that sentence often stems from the same reply.
  const texts = new Set([failure, ...collectDiagnosticTexts(reply)].filter(Boolean));
  return joinLines([
    `${heading}：`,
    line('任务ID', taskIdFromResponse(reply)),
    line('状态', wording.publicTaskStatus(taskStatusFromResponse(reply))),
    progress === undefined ? '' : line('进度', clampedProgress(progress), '%'),
    ...[...texts].slice(0, 6).map((text) => line('错误信息', text)),
  ]);
}

/** By which a ticket is found for its task again. */
export const TASK_ID_LABEL = '本地任务ID';

export function failedTaskTicketContent(task: TicketTask, wording: TaskWording, reply?: unknown): string {
  // The task's own message wins over the reply. If both are empty, the status stands in further
  // down, and at last a fixed sentence.
  const failure = task.message || (reply ? wording.publicTaskFailureMessage(reply) : '');
  // A missing or empty value gives no line, but the string '0' is truthy and gets formatted like
  // other amounts.
  const points = (value?: string) => (value ? formatExactPoints(value) : '');
  // `ticketOfTask` looks for the line with `TASK_ID_LABEL` including the newline behind it. The
  // line for the count, which falls back to 1, provides that newline, so the local id must not
  // become the last line of this text.
  return joinLines([
    '生成失败，请协助排查。',
    '失败信息：',
    line('错误原因', failure || task.status || '未获取到具体错误信息'),
    reply ? line('服务端状态', wording.publicTaskStatus(taskStatusFromResponse(reply))) : '',
    line('客户端状态', task.status),
    line('工作区', task.workspace),
    line('任务名称', task.title || '生成任务'),
    line('服务端任务ID', task.taskId),
    line(TASK_ID_LABEL, task.id),
    line('输出张数', task.outputCount || 1),
    line('预计点数', points(task.estimatedPoints), ' 点'),
    line('已扣点数', points(task.chargedPoints), ' 点'),
    line('输出目录', task.outputDir),
    line('更新时间', task.updatedAt),
    reply ? taskFailureDiagnosticBlock(reply, wording) : '',
  ]);
}

/**
 * In characters, with the notice of the cut included.
 */
const LOG_LIMIT = 1800;

/** The local diagnostics. `tasks` are the account's stored tasks, newest first. */
export async function buildTicketDiagnosticLog(
  session: AccountSession | null,
  relatedTaskId: string,
  tasks: readonly TicketTask[],
): Promise<string> {
  // Without a host object the whole chain yields undefined, and a rejected call yields ''. Both
  // end in the line saying that no log could be read.
  const hostLog = (await globalThis.orvanta?.diagnosticLog().catch(() => '')) ?? '';
  // Taking the first five relies on the order of `tasks`. Ids and messages are shortened to keep
  // the ticket small, and `JSON.stringify` leaves out fields that are undefined.
  const recent = tasks.slice(0, 5).map(({ id, taskId, workspace, status, progress, message, updatedAt }) => ({
    id: id.slice(-8),
    task: publicTaskCode(taskId),
    workspace,
    status,
    progress,
    message: message?.slice(0, 160),
    updatedAt,
  }));
  // A blank id gives '', and then the line about the related task disappears.
  const related = relatedTaskId.trim().slice(-12);
  return joinLines([
    '本地诊断日志（已脱敏）',
    `客户端版本：${clientVersion}`,
    `浏览器：${navigator.userAgent}`,
    `设备ID：${getDeviceId()}`,
    `账号角色：${session?.role || 'unknown'}`,
    related && `关联任务：${related}`,
    `最近任务：${JSON.stringify(recent)}`,
    hostLog
      ? `最近接口日志：\n${limitTicketText(hostLog, LOG_LIMIT, '\n[接口日志已截断]')}`
      : '最近接口日志：未读取到本地接口日志',
  ]);
}
