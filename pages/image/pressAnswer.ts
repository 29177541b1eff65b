import { cardState } from '../tasks/cardState';
import type { GenerationTask } from '../tasks/GenerationTask';
import { type Message, noMessage } from '../ui/Tone';

/** What stands beside the button after a press: nothing, as long as all goes well. Its card may be out of sight. */
export function pressAnswer(task: GenerationTask): Message {
  const { step, word, message, tone } = cardState(task);
  const goesWell = step === 'running' || step === 'saving' || step === 'done' || step === 'cancelled';
  return goesWell ? noMessage : { text: message || word, tone };
}
