import { submissionItems } from '../../../contracts/ecommerce-set/setReferences';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { noMessage } from '../../ui/Tone';
import { guardOlderSetRequests } from '../requests/guardOlderSetRequests';
import type { SetDesigner } from '../state/SetDesigner';
import { setObstacles } from '../state/setFormStatus';
import { runLegacySetGeneration } from './runLegacySetGeneration';
import { startSetV2Generation } from './startSetV2Generation';

/** Turns the plan into one paid request per missing image. Reports only through the status line and the records. */
export async function generateSet(designer: SetDesigner): Promise<void> {
  const { state } = designer;
  const items = submissionItems(state);
  const refusal =
    (!designer.isSignedIn && '请先登录Orvanta') ||
    setObstacles(state)[0]?.refusal ||
    // Last: it parks a running analysis, whose result is then lost.
    guardOlderSetRequests(designer, 'generation');
  if (refusal) return designer.say(refusal);
  designer.set({ quoteFailure: noMessage });
  const generate = state.model === 'image_gpt_2_5' ? startSetV2Generation : runLegacySetGeneration;
  await generate(designer, items).catch((error) => designer.say(failureMessage(error), 'generation_failed'));
}
