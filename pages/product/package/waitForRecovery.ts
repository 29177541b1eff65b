import { wait } from '../../base/wait';
import { type CardStep, cardState } from '../../tasks/cards/cardState';
import type { LegacyPageOutcome } from '../../tasks/legacy/settleLegacyTask';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { storedTask } from '../../tasks/records/generationTaskStore';

export interface RequestEnd {
  id: string;
  outcome: LegacyPageOutcome;
  /** Read at the end: a long run pushes finished records out of the task list. */
  task?: GenerationTask;
}

const CHECK_INTERVAL_MS = 2_000;
const ENDS: Partial<Record<CardStep, LegacyPageOutcome['step']>> = {
  done: 'saved',
  failed: 'failed',
  stopped: 'review',
};

/** The end that the recovery gives a waiting request. Unchanged after a change of account, or without its record. */
export async function waitForRecovery(end: RequestEnd, isCurrent: () => boolean): Promise<RequestEnd> {
  while (end.outcome.step === 'waiting') {
    await wait(CHECK_INTERVAL_MS);
    const task = isCurrent() ? storedTask(end.id) : undefined;
    if (!task) break;
    const { step: cardStep, message, word, reason } = cardState(task);
    const step = ENDS[cardStep];
    if (step) return { ...end, task, outcome: { step, message: message || word, reason } };
  }
  return end;
}
