/*
 * Decides whether a finished batch run should be announced, and with which words. The step of each
 * record's card is counted into done, unsaved and other failures, and title and text follow from
 * those counts. Acknowledgements are stored per account scope under the same key that the notice
 * carries, so passing that key back silences the notice for this run.
 */
import { asPlainObject } from '../../../contracts/values/records';
import { scopedStorageKey } from '../../base/accountScope';
import { isoNow } from '../../base/isoNow';
import { readStoredJson } from '../../base/readStoredJson';
import { writeIfRoom } from '../../base/writeIfRoom';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { batchStorageGroupId } from '../../tasks/records/taskRetention';

const batchCompletionAckStorageKey = 'orvx.batch.completion.acked.v1';

/**
 * The oldest acknowledgements go first: with 200 stored, adding one drops the entry at the front.
 */
const MAX_ACKS = 200;
const ENDED: readonly CardStep[] = ['done', 'failed', 'unsaved', 'stopped'];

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
  title: string;
  text: string;
  outputDir: string;
  /** Some lines have pictures or videos, saved or not. */
  hasResults: boolean;
}

/**
 * `failed` includes the unsaved lines, so zero means that every counted line is done.
 */
function ending({ done, unsaved, failed }: Record<'done' | 'unsaved' | 'failed', number>): string {
  if (failed === 0) return '完成';
  if (done > 0) return '部分完成';
  return unsaved > 0 ? '保存失败' : '失败';
}

/**
 * The notice of a group whose lines have all ended, until it is acknowledged. Cancelled lines don't count: they were never
 * sent, and can have been ordered anew.
 */
export function batchCompletionNotice(group: readonly GenerationTask[]): BatchNotice | undefined {
  const steps = group.map((task) => cardState(task).step).filter((step) => step !== 'cancelled');
  const [first] = group;
  // `every` is true for an empty list, so a run with only cancelled lines must be turned away by
  // its length.
  if (!first || steps.length === 0 || !steps.every((step) => ENDED.includes(step))) return undefined;
  const key = `batch:${batchStorageGroupId(first.id)}`;
  if (readBatchCompletionAcks()[key]) return undefined;
  const countOf = (wanted: CardStep) => steps.filter((step) => step === wanted).length;
  const [done, unsaved] = [countOf('done'), countOf('unsaved')];
  // One done, one failed and one unsaved line give a failed count of 2, and `kept` then says that
  // 1 of these was generated.
  const failed = steps.length - done;
  const kept = unsaved > 0 ? `（其中 ${unsaved} 条已生成，系统会继续保存，无需重新生成）` : '';
  const counts = [done > 0 && `批量任务完成 ${done} 条`, failed > 0 && `失败 ${failed} 条${kept}`];
  return {
    key,
    title: `批量任务${ending({ done, unsaved, failed })}`,
    text: done === steps.length ? `批量任务已全部完成，共 ${done} 条` : counts.filter(Boolean).join('，'),
    outputDir: first.outputDir ?? '',
    hasResults: done + unsaved > 0,
  };
}
