/*
 * Takes one polling step for a sent request and reduces its result to what the follower needs:
 * stop, or go on with or without backoff.
 */
import type { ImageRequestContext } from './ImageRequestContext';
import type { StepOutcome } from './ImageRequestFollower';
import { recoverImageRequest } from './recoverImageRequest';
import { type ResultOptions, settleImageRequest } from './settleImageRequest';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

/**
 * States not listed, such as `rejected`, end the polling.
 */
const OUTCOMES: Partial<Record<TaskLifecycleEvent['state'], StepOutcome>> = {
  accepted: 'running',
  unknown: 'failed',
  query_paused: 'failed',
  storage_blocked: 'failed',
};

/** Queries a sent request once, and saves its pictures when they are ready. */
export async function advanceImageRequest(
  context: ImageRequestContext,
  id: string,
  options: ResultOptions & { claim(taskId: string): boolean },
): Promise<StepOutcome> {
  const entry = context.list.find(id);
  if (!entry) return 'ended';
  // A task claimed elsewhere is no failure: the follower retries after the normal pause.
  if (entry.taskId && !options.claim(entry.taskId)) return 'running';
  const { state } = await recoverImageRequest(context, id);
  if (state !== 'result_ready' && state !== 'terminal_failed') return OUTCOMES[state] ?? 'ended';
  // Until settling succeeds the request stays followed, with growing failures.
  return (await settleImageRequest(context.list, id, options)) ? 'ended' : 'failed';
}
