import type { PracticeService } from '../startService';
import { plainClient } from '../testing/plainClient';
import { addSubaccounts, addTickets } from './sampleAccount';
import { addCanvases } from './sampleCanvases';
import { addConversations, addOwnPoses, addPictureTasks, addVoices } from './sampleWork';

/**
 * Gives the main account the work of an earlier session, by the calls that a client would have made. Templates and
 * hot products are there from the start.
 */
export async function addSamples(service: PracticeService): Promise<void> {
  const [main, sub] = [plainClient(service), plainClient(service, 'sub')];
  await Promise.all([main.signIn(), sub.signIn()]);
  const steps = [addSubaccounts, addTickets, addOwnPoses, addCanvases, addVoices, addConversations];
  const advanceClock = (minutes: number) => main.control('POST', '/clock', { advanceSeconds: minutes * 60 });

  const STEP_MINUTES = 11;
  await advanceClock(-STEP_MINUTES * (steps.length + 1));
  for (const step of steps) {
    await step(main);
    await advanceClock(STEP_MINUTES);
  }
  await addPictureTasks(main, sub);
  await advanceClock(STEP_MINUTES);
}
