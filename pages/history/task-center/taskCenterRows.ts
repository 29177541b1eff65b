import type { PlainRecord } from '../../../contracts/values/records';
import { parseServerTime } from '../../../contracts/values/stamps';
import { type GenerationTask, withoutSummaries } from '../../tasks/records/GenerationTask';
import { FIRST_DATE } from '../../tasks/records/taskTimes';
import { isMadeAgain } from '../../tasks/replay/canReplayTask';
import { joinRecords, withServiceFacts } from '../joinRecords';
import { localTaskRow, serverTaskRow, type TaskCenterRow } from './TaskCenterRow';

function joinedRow(row: TaskCenterRow, service: TaskCenterRow): TaskCenterRow {
  const { source, agentRequestId, agentGrantId } = service;
  return {
    ...row,
    duration: service.duration,
    model: row.model === '-' ? service.model : row.model,
    resultUrl: row.resultUrl || service.resultUrl,
    request: { ...row.request, ...service.request },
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
  const { joined, listed, others } = joinRecords(tasks, entries);
  const own = withoutSummaries(tasks).map((task) => {
    const entry = joined.get(task);
    const createdAt = listed.get(task)?.row.createdAt || task.details?.[FIRST_DATE] || task.createdAt;
    const told = entry ? withServiceFacts(task, entry.record) : { ...task, createdAt };
    const row = localTaskRow(told, isMadeAgain(task, tasks));
    return entry ? joinedRow(row, entry.row) : row;
  });
  return [...own, ...others.map(({ row }) => row)].sort((a, b) => timeOf(b) - timeOf(a));
}
