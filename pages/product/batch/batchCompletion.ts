import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import type { CardStep } from '../../tasks/cards/cardState';
import { batchStorageGroupId } from '../../tasks/records/taskRetention';
import type { BatchRow } from './batchRows';

const batchCompletionAckStorageKey = 'orvx.batch.completion.acked.v1';

const MAX_ACKS = 200;
const ENDED: readonly (CardStep | undefined)[] = ['done', 'failed', 'unsaved', 'stopped', 'cancelled'];

const readBatchCompletionAcks = () =>
  asPlainObject(readStoredJson(scopedStorageKey(batchCompletionAckStorageKey)));

export function markBatchCompletionAcked(key: string): void {
  const acks = Object.fromEntries(
    [...Object.entries(readBatchCompletionAcks()), [key, isoNow()]].slice(-MAX_ACKS),
  );
  writeIfRoom(scopedStorageKey(batchCompletionAckStorageKey), JSON.stringify(acks));
}

/** The notice of a group whose lines have all ended, until it is acknowledged. A cancelled group has none. */
export function batchCompletionNotice(rows: readonly BatchRow[]): { key: string; text: string } | undefined {
  const first = rows.find(({ step }) => step !== 'cancelled');
  if (!first || !rows.every(({ step }) => ENDED.includes(step))) return undefined;
  const key = `batch:${batchStorageGroupId(first.id)}`;
  if (readBatchCompletionAcks()[key]) return undefined;
  const done = rows.filter(({ step }) => step === 'done').length;
  const failed = rows.length - done;
  const text =
    failed > 0 ? `批量任务完成 ${done} 条，失败 ${failed} 条` : `批量任务已全部完成，共 ${done} 条`;
  return { key, text };
}
