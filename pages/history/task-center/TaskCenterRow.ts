import { publicVideoFailureMessage } from '../../../contracts/errors/videoFailure';
import { type BusinessMode, clientBusinessMode } from '../../../contracts/values/businessMode';
import { recordText, textList } from '../../../contracts/values/fieldText';
import { imageModelDisplayName } from '../../../contracts/values/imageModels';
import { navigablePageKey, type PageKey } from '../../../contracts/values/pages';
import type { PlainRecord } from '../../../contracts/values/records';
import { cardState, MADE_AGAIN } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  isSetAnalysis,
  readablePrompt,
  recordKindLabel,
  taskKindLabel,
  taskPage,
} from '../../tasks/records/recordLabels';
import { recordMessage } from '../../tasks/records/recordMessage';
import { stageOf } from '../../tasks/records/requestStage';
import { publicTaskFailureMessage } from '../../tasks/records/taskDisplay';
import { recordDate } from '../joinRecords';
import type { KnownRequest } from '../resave/ResaveContext';
import { failureReasonText } from './failureReasonText';
import {
  isVideoTaskType,
  STAGE_CLASSES,
  type TaskStatusClass,
  taskStatusClass,
  taskStatusLabel,
} from './taskVocabulary';

/** One row of the table, and one element of the exported log. */
export interface TaskCenterRow {
  id: string;
  taskId: string;
  type: string;
  name: string;
  status: TaskStatusClass;
  statusText: string;
  createdAt: string;
  duration: string;
  estimatedPoints: string;
  chargedPoints: string;
  model: string;
  upstream: '-';
  failureReason: string;
  resultUrl: string;
  /** What 下载 saves. It is no field of the log. */
  request: KnownRequest;
  page?: PageKey;
  /** Where `page` was ordered on: both markets have pages of the same name. */
  businessMode?: BusinessMode;
  source: 'local' | 'server' | 'external_agent';
  agentRequestId?: string;
  agentGrantId?: string;
}

const videoFailure = (failure: unknown) => publicVideoFailureMessage(failure, publicTaskFailureMessage);

/** `isMadeAgain`: the picture that it didn't give has been made since. */
export function localTaskRow(task: GenerationTask, isMadeAgain: boolean): TaskCenterRow {
  const { id, businessMode } = task;
  const { word } = isMadeAgain ? MADE_AGAIN : cardState(task);
  const status = isMadeAgain ? 'unknown' : STAGE_CLASSES[stageOf(task)];
  const type = taskKindLabel(task);
  return {
    id: `local-${id}`,
    taskId: task.taskId || id,
    type,
    name: task.title?.trim() || type,
    status,
    statusText: taskStatusLabel(word),
    createdAt: task.createdAt ?? '',
    duration: '-',
    estimatedPoints: recordText(task, ['estimatedPoints'], '-'),
    chargedPoints: recordText(task, ['chargedPoints'], '-'),
    model: imageModelDisplayName(task.selectedClientModel || task.details?.model) || '-',
    upstream: '-',
    failureReason: status === 'failed' ? recordMessage(task).text || '任务失败' : '',
    resultUrl: task.resultImages?.[0] ?? '',
    page: taskPage(task),
    businessMode,
    source: 'local',
    request: { task },
  };
}

export const isAgentRecord = ({ source }: PlainRecord): boolean => source === 'external_agent';

/** A history entry of the service, or the request of an outside agent. */
export function serverTaskRow(entry: PlainRecord, position: number): TaskCenterRow {
  const text = (fallback: string, ...names: string[]) => recordText(entry, names, fallback);
  const isAgent = isAgentRecord(entry);
  const taskId = text('', 'task_id', 'taskId', 'id');
  const type = recordKindLabel(entry);
  const businessMode = text('', 'business_mode', 'businessMode');
  const name = text(type, 'task_name', 'taskName', 'name', 'title');
  const isUnnamed =
    isSetAnalysis(entry) || [entry.workspace, entry.task_type, entry.feature_key].includes(name);
  const rawStatus = text(isAgent ? 'unknown' : '已完成', 'status', 'state', 'task_status', 'taskStatus');
  const status = taskStatusClass(rawStatus);
  const failure = () =>
    isVideoTaskType(type)
      ? videoFailure(entry)
      : failureReasonText(text('任务失败', 'error_message', 'errorMessage', 'reason', 'message'));
  const row = {
    id: `server-${taskId || position}-${position}`,
    taskId,
    type,
    name: isUnnamed ? type : readablePrompt(name),
    status,
    statusText: taskStatusLabel(rawStatus),
    createdAt: recordDate(entry),
    // Of a running task it tells nothing yet.
    duration: status === 'running' ? '-' : text('-', 'duration', 'elapsed', 'elapsed_time', 'elapsedTime'),
    estimatedPoints: text('-', 'estimated_points', 'estimatedPoints'),
    chargedPoints: text('-', 'charged_points', 'chargedPoints', 'points'),
    model: imageModelDisplayName(text('', 'model_id', 'model', 'model_name', 'modelName')) || '-',
    upstream: '-',
    failureReason: status === 'failed' ? failure() : '',
    resultUrl: text(textList(entry.result_urls)[0] ?? '', 'result_url', 'resultUrl', 'url'),
    request: { record: entry },
  } as const;
  if (!isAgent) return { ...row, source: 'server' };
  return {
    ...row,
    source: 'external_agent',
    agentRequestId: text('', 'agent_request_id') || undefined,
    agentGrantId: text('', 'agent_grant_id') || undefined,
    page: navigablePageKey(entry.feature_key),
    ...(businessMode && { businessMode: clientBusinessMode(businessMode) }),
  };
}
