import type { Tone } from '../../ui/Tone';
import type { GenerationTask } from '../records/GenerationTask';
import { isAt, isPartlyMade } from '../records/requestStage';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

/**
 * The events that the page tells, and how. While a request is looked up or polled, only its card speaks: the form can
 * hold other pictures by then, and must neither invite to order these, nor hide what the next press would pay for.
 */
export const eventTones: { readonly [state in TaskLifecycleEvent['state']]?: Tone } = {
  awaiting_confirmation: 'error',
  quote_changed: 'warning',
  rejected: 'error',
  terminal_failed: 'error',
  storage_blocked: 'error',
};

/** The tone of a task's own message once its results have arrived. */
export function resultTone(task: GenerationTask): Tone {
  if (isAt(task, 'failed', 'unsaved')) return 'error';
  if (isPartlyMade(task)) return 'warning';
  return isAt(task, 'saved') ? 'success' : 'working';
}
