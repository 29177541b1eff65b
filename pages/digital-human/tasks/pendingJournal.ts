import { paidCalls } from '../../../contracts/values/paidCalls';
import { type PlainRecord, record } from '../../../contracts/values/records';
import { createJournal } from '../../base/createJournal';
import type { TaskKind } from './DigitalHumanTask';

/** A voice or video request that may have been sent, until the service names its task or rejects it. */
export interface DigitalHumanPendingEntry {
  kind: TaskKind;
  clientRequestId: string;
  signature: string;
  /** The signature with the photo's file in place of its address. */
  fileSignature: string;
  body: PlainRecord;
  createdAt: number;
  /** The voice task that drives a video. */
  audioTaskId?: string;
}

/** The clocks of this computer and of the service may differ. */
const CLOCK_DIFFERENCE_MS = 24 * 60 * 60_000;

/** Whether a request never reached the service, which lists its tasks newest first and has none for it. */
export const isMissing = (
  { createdAt }: DigitalHumanPendingEntry,
  search: { begunAt: number; oldestListed: number },
): boolean =>
  search.begunAt - createdAt > paidCalls.others.lostAfterMs &&
  search.oldestListed <= createdAt - CLOCK_DIFFERENCE_MS;

export const pendingJournal = createJournal<DigitalHumanPendingEntry>({
  key: ({ accountScope }) => `orvx.digitalHuman.pending.${accountScope.replace('actor', 'account')}`,
  idOf: (entry) => entry.clientRequestId,
  validate: ({ kind, clientRequestId, signature, body, createdAt }) =>
    (kind === 'tts' || kind === 'video') &&
    [clientRequestId, signature].every((text) => typeof text === 'string' && text !== '') &&
    record(body) !== null &&
    Number.isFinite(createdAt),
  limit: { characters: 400_000 },
  messages: {
    unreadable: '本地任务记录需修复，已保留原记录，本次未提交。',
    full: '本地任务记录无法保存，本次未提交。',
    notSaved: '本地任务记录未保存，本次未提交。',
    accountSwitched: '请先登录后再提交任务',
  },
});

/** Equal for requests that ask for the same. `body` has no client request id yet. */
export const digitalHumanRequestSignature = (kind: TaskKind, body: PlainRecord, audioTaskId = ''): string =>
  JSON.stringify({ kind, audioTaskId, body });
