import { sanitizeTaskMessage } from '../../../contracts/errors/customerMessage';
import type { WorkflowState } from '../../tasks/generation-v2/WorkflowState';
import type { Message } from '../../ui/Tone';

/** The page's own message, else the runner's. */
export function pageOrRunnerMessage(own: Message, runner: Pick<WorkflowState, 'message' | 'tone'>) {
  const { text, tone } = own.text ? own : { text: runner.message, tone: runner.tone };
  return { message: sanitizeTaskMessage(text), tone };
}
