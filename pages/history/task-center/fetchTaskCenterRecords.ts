import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { recordText } from '../../../contracts/values/fieldText';
import { asPlainObject, type PlainRecord, recordsIn } from '../../../contracts/values/records';
import type { ApiClient } from '../../api/ApiClient';
import { historyItemsFromPayload } from '../../api/taskReply';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { takeUpFoundRequests } from '../foundRequests';
import { isAgentRecord, type TaskCenterRow } from './TaskCenterRow';
import { taskCenterRows } from './taskCenterRows';

export type TaskCenterApi = Pick<ApiClient, 'fetchAccountHistory' | 'agentAccessJson'>;

const SLICING_STATUSES: readonly unknown[] = ['processing_result', 'completed', 'failed', 'unknown'];

const agentRequestId = (entry: PlainRecord): string =>
  isAgentRecord(entry) ? recordText(entry, ['agent_request_id']) : '';

/** One entry for each request. The history doesn't know how the slicing on this computer went; the request does. */
export function mergeAgentRecords(
  history: readonly PlainRecord[],
  requests: readonly PlainRecord[],
): PlainRecord[] {
  const named = requests.filter(agentRequestId);
  const latest = new Map(named.map((request) => [agentRequestId(request), request]));
  const listed = new Set(history.map(agentRequestId));
  const unlisted = named.filter((request) => {
    const isNew = !listed.has(agentRequestId(request));
    listed.add(agentRequestId(request));
    return isNew;
  });
  const updated = history.map((entry) => {
    const { status, result_processing } = latest.get(agentRequestId(entry)) ?? {};
    const isSliced =
      asPlainObject(result_processing).kind === 'grid_slice' && SLICING_STATUSES.includes(status);
    return isSliced ? { ...entry, status, result_processing } : entry;
  });
  return [...updated, ...unlisted];
}

/** Null when the request failed. A service without outside agents answers 404, which is an empty list. */
async function fetchAgentRequests(api: TaskCenterApi): Promise<PlainRecord[] | null> {
  try {
    const { items } = asPlainObject(
      await api.agentAccessJson('/client/agent-access/requests?limit=80&offset=0'),
    );
    return Array.isArray(items) ? recordsIn(items) : null;
  } catch (error) {
    return error instanceof ApiRequestError && error.status === 404 ? [] : null;
  }
}

export async function fetchTaskCenterRecords(
  api: TaskCenterApi,
): Promise<{ tasks: TaskCenterRow[]; warning: string }> {
  const [history, requests] = await Promise.all([
    api.fetchAccountHistory(80, 0).then(historyItemsFromPayload, () => null),
    fetchAgentRequests(api),
  ]);
  takeUpFoundRequests(history ?? []);
  const warnings = [!history && '云端任务记录暂未取得', !requests && '外部助手任务暂未取得'];
  const tasks = taskCenterRows(loadGenerationTasks(), mergeAgentRecords(history ?? [], requests ?? []));
  return { tasks, warning: warnings.filter(Boolean).join('；') };
}
