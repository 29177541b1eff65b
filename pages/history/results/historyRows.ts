import { safeUserMessage } from '../../../contracts/errors/safeUserMessage';
import { type BusinessMode, normalizeHistoryBusinessMode } from '../../../contracts/values/businessMode';
import { recordText } from '../../../contracts/values/fieldText';
import type { PlainRecord } from '../../../contracts/values/records';
import { isPageOfMarket } from '../../../contracts/values/workNames';
import { taskStatusFromRecord } from '../../api/taskReply';
import { cardState, MADE_AGAIN } from '../../tasks/cards/cardState';
import { type GenerationTask, isCancelledUnsent } from '../../tasks/records/GenerationTask';
import {
  isSetAnalysis,
  readablePrompt,
  recordKindLabel,
  recordPage,
  taskKindLabel,
  unifyImageSetName,
} from '../../tasks/records/recordLabels';
import { recordMessage } from '../../tasks/records/recordMessage';
import {
  publicImageTaskStatus,
  publicTaskCode,
  publicTaskStatus,
  submissionStatusLabel,
  taskPointDisplay,
} from '../../tasks/records/taskDisplay';

/** The texts of one history card. */
export interface HistoryTableRow {
  name: string;
  workspace: string;
  outputCount: string;
  operator: string;
  points: string;
  status: string;
  outputDir: string;
  log: string;
}

/** While an image request is being quoted or submitted, its status word replaces its message. */
function statusAndLog(status: string, isVideo: boolean, message: string) {
  const word = isVideo ? publicTaskStatus(status) : publicImageTaskStatus(status);
  const isSubmission = !isVideo && submissionStatusLabel(status) !== status;
  return { status: word, log: isSubmission ? word : message || '-' };
}

/**
 * A record without a business mode belongs to the market that has its page. Where both have it, as with the agent's
 * pictures, it may have been ordered in either: both list it.
 */
export function isRecordOfMode(record: PlainRecord, businessMode: BusinessMode): boolean {
  const mode = recordText(record, ['business_mode', 'businessMode']);
  if (mode) return normalizeHistoryBusinessMode(mode) === businessMode;
  const page = recordPage(record);
  return !page || isPageOfMarket(page, businessMode);
}

export function serverHistoryRow(
  record: PlainRecord,
  businessMode: BusinessMode,
  operator: string,
): HistoryTableRow {
  const text = (fallback: string, ...names: string[]) => recordText(record, names, fallback);
  const code = publicTaskCode(text('', 'task_id', 'taskId', 'id'));
  const workspace = text('生成任务', 'workspace', 'workspace_name', 'workspaceName');
  const status = taskStatusFromRecord(record);
  const isVideo = /video|视频/i.test(workspace);
  const kind = recordKindLabel(record, businessMode);
  const isAnalysis = isSetAnalysis(record);
  const told = statusAndLog(status, isVideo, safeUserMessage(text(code, 'message', 'reason', 'log'), '-'));
  const charged = text(isVideo ? text('', 'points') : '', 'charged_points', 'chargedPoints');
  return {
    name: isAnalysis
      ? kind
      : readablePrompt(unifyImageSetName(text(code || '生成任务', 'task_name', 'taskName', 'name', 'title'))),
    workspace: kind,
    outputCount: text('1', 'output_count', 'outputCount', 'count'),
    operator: text(operator, 'actor_user_name', 'actorUserName', 'operator'),
    points: taskPointDisplay(status, charged, text('0', 'estimated_points', 'estimatedPoints'), isVideo),
    outputDir: text('-', 'output_dir', 'outputDir'),
    ...told,
    ...(isAnalysis && { status: told.status.replace('生成', '分析') }),
  };
}

/** `isMadeAgain`: the picture that it didn't give has been made since. */
export function localHistoryRow(task: GenerationTask, isMadeAgain: boolean): HistoryTableRow {
  const code = publicTaskCode(task.taskId);
  const status = task.status || '生成中';
  const isVideo = task.page === 'video';
  return {
    name: unifyImageSetName(task.title || code || '生成任务'),
    workspace: taskKindLabel(task),
    outputCount: String(task.outputCount ?? ''),
    operator: task.operator ?? '',
    points: taskPointDisplay(
      status,
      task.chargedPoints,
      task.estimatedPoints,
      isVideo,
      isCancelledUnsent(task),
    ),
    outputDir: task.outputDir || '-',
    ...statusAndLog(status, isVideo, recordMessage(task).text || code),
    // As its card on the page that made it.
    status: (isMadeAgain ? MADE_AGAIN : cardState(task)).word,
  };
}
