import { isLocalPreviewAsset } from '../../../contracts/values/localReferences';
import type { PlainRecord } from '../../../contracts/values/records';
import { parseServerTime } from '../../../contracts/values/stamps';
import { type GenerationTask, withoutSummaries } from '../../tasks/records/GenerationTask';
import { joinRecords, withServiceFacts } from '../joinRecords';
import { localTaskRow, serverTaskRow, type TaskCenterRow } from './TaskCenterRow';

function joinedRow(task: GenerationTask, record: PlainRecord, service: TaskCenterRow): TaskCenterRow {
  const row = localTaskRow(withServiceFacts(task, record));
  const { source, agentRequestId, agentGrantId } = service;
  return {
    ...row,
    duration: service.duration,
    model: row.model === '-' ? service.model : row.model,
    resultUrl: row.resultUrl || service.resultUrl,
    ...(isLocalPreviewAsset(row.resultUrl) && { serviceUrl: service.resultUrl }),
    ...(source === 'external_agent' && {
      source,
      agentRequestId,
      agentGrantId,
      page: row.page ?? service.page,
    }),
  };
}

const timeOf = ({ createdAt }: TaskCenterRow): number => parseServerTime(createdAt);

/** One row for each task, newest first. */
export function taskCenterRows(
  tasks: readonly GenerationTask[],
  records: readonly PlainRecord[],
): TaskCenterRow[] {
  const entries = records.map((record, position) => ({ record, row: serverTaskRow(record, position) }));
  const { joined, others } = joinRecords(tasks, entries);
  const own = withoutSummaries(tasks).map((task) => {
    const entry = joined.get(task);
    return entry ? joinedRow(task, entry.record, entry.row) : localTaskRow(task);
  });
  return [...own, ...others.map(({ row }) => row)].sort((a, b) => timeOf(b) - timeOf(a));
}
