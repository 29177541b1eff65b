import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { batchStorageGroupId } from '../../tasks/records/taskRetention';

const batchCompletionAckStorageKey = 'orvx.batch.completion.acked.v1';

const MAX_ACKS = 200;
const ENDED: readonly CardStep[] = ['done', 'failed', 'unsaved', 'stopped', 'cancelled'];

const readBatchCompletionAcks = () =>
  asPlainObject(readStoredJson(scopedStorageKey(batchCompletionAckStorageKey)));

export function markBatchCompletionAcked(key: string): void {
  const acks = Object.fromEntries(
    [...Object.entries(readBatchCompletionAcks()), [key, isoNow()]].slice(-MAX_ACKS),
  );
  writeIfRoom(scopedStorageKey(batchCompletionAckStorageKey), JSON.stringify(acks));
}

export interface BatchNotice {
  key: string;
  text: string;
  outputDir: string;
}

/** The notice of a group whose lines have all ended, until it is acknowledged. A cancelled group has none. */
export function batchCompletionNotice(group: readonly GenerationTask[]): BatchNotice | undefined {
  const steps = group.map((task) => cardState(task).step);
  const [first] = group;
  if (!first || !steps.every((step) => ENDED.includes(step)) || steps.every((step) => step === 'cancelled')) {
    return undefined;
  }
  const key = `batch:${batchStorageGroupId(first.id)}`;
  if (readBatchCompletionAcks()[key]) return undefined;
  const done = steps.filter((step) => step === 'done').length;
  const failed = steps.length - done;
  const unsaved = steps.filter((step) => step === 'unsaved').length;
  const kept = unsaved > 0 ? `（其中 ${unsaved} 条已生成，系统会继续保存，无需重新生成）` : '';
  const text =
    failed > 0 ? `批量任务完成 ${done} 条，失败 ${failed} 条${kept}` : `批量任务已全部完成，共 ${done} 条`;
  return { key, text, outputDir: first.outputDir ?? '' };
}
