import { cardState } from '../../tasks/cards/cardState';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { Tone } from '../../ui/Tone';

/** A word to the user beside the button that he pressed. */
export interface Answer {
  readonly text: string;
  /** Left out where the text comes without one. */
  readonly tone?: Tone;
}

export const noAnswer: Answer = { text: '' };

/** What stands beside the button after a press: nothing, as long as all goes well. Its card may be out of sight. */
export function pressAnswer(task: GenerationTask): Answer {
  const { step, word, message, tone } = cardState(task);
  const goesWell = step === 'running' || step === 'saving' || step === 'done' || step === 'cancelled';
  return goesWell ? noAnswer : { text: message || word, tone };
}
