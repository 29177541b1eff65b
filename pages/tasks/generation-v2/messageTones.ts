import type { Tone } from '../../ui/Tone';
import type { GenerationTask } from '../records/GenerationTask';
import { isAt, isPartlyMade } from '../records/requestStage';
import type { TaskLifecycleEvent } from './TaskLifecycleEvent';

const EVENT_TONES: Readonly<Record<TaskLifecycleEvent['state'], Tone>> = {
  awaiting_confirmation: 'error',
  quote_changed: 'warning',
  unknown: 'working',
  query_paused: 'working',
  rejected: 'error',
  accepted: 'working',
  result_ready: 'success',
  terminal_failed: 'error',
  storage_blocked: 'error',
};

/** The tone of the message that comes with an event. */
export const eventTone = ({ state, task }: Pick<TaskLifecycleEvent, 'state' | 'task'>): Tone =>
  isAt(task, 'missing') ? 'warning' : EVENT_TONES[state];

/** The tone of a task's own message once its results have arrived. */
export function resultTone(task: GenerationTask): Tone {
  if (isAt(task, 'failed', 'unsaved')) return 'error';
  if (isPartlyMade(task)) return 'warning';
  return isAt(task, 'saved') ? 'success' : 'working';
}
