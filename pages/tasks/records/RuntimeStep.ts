import { nowText } from '../../../contracts/values/stamps';
import { surroundings } from '../../base/surroundings';

/** One line of the step log that is shown beside a request. */
export interface RuntimeStep {
  label: string;
  status: 'pending' | 'active' | 'done' | 'failed';
  /** The time of day of the step's first change. */
  time: string;
  detail?: string;
}

const NOT_STARTED = '--:--:--';

export const pendingStep = (label: string): RuntimeStep => ({ label, status: 'pending', time: NOT_STARTED });

/** The step's own time, else that of the given moment, else now. */
export function stepTime(step: RuntimeStep, moment?: string): string {
  if (step.time && step.time !== NOT_STARTED) return step.time;
  const time = new Date(moment ?? surroundings.now());
  return nowText(Number.isNaN(time.getTime()) ? new Date(surroundings.now()) : time);
}
