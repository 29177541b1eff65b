import { submissionItems } from '../../../contracts/ecommerce-set/setReferences';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { isAfterPress } from '../../base/pressSeries';
import { surroundings } from '../../base/surroundings';
import { whileReplacing } from '../../tasks/generation-v2/whileReplacing';
import { noMessage } from '../../ui/Tone';
import { SET_PAGE } from '../records/setRecords';
import { guardOlderSetRequests } from '../requests/guardOlderSetRequests';
import { withRowsTaken } from '../state/modePlans';
import type { SetDesigner } from '../state/SetDesigner';
import type { SetDesignerState } from '../state/SetDesignerState';
import { planSet, replacedImages } from '../state/setDraft';
import { imageObstacle, setObstacles } from '../state/setFormStatus';
import { runLegacySetGeneration } from './runLegacySetGeneration';
import { continueLeft, startSetV2Generation } from './startSetV2Generation';

/**
 * Turns the plan into one paid request per missing image, or with a number into one for this image. Reports only through
 * the status line and the records. `shown`: the keys of the images that the form asked for at the press.
 */
export async function generateSet(designer: SetDesigner, index?: number, shown?: string): Promise<void> {
  const { state } = designer;
  const items = submissionItems(state);
  const plan = planSet(state, index);
  const obstacleOf = (form: SetDesignerState) => (index ? imageObstacle(form, index) : setObstacles(form)[0]);
  const { analysedAt, unfilled } = designer;
  const refusal =
    (!designer.isSignedIn && '请先登录Orvanta') ||
    obstacleOf(state)?.refusal ||
    // Aimed at the prompts of before, if they could be ordered.
    (unfilled &&
      isAfterPress(analysedAt) &&
      !obstacleOf(unfilled) &&
      '提示词刚刚由分析填入，未提交；请看过后停 3 秒再点') ||
    // The price was asked after the press, and the form was edited meanwhile.
    (plan.asked.some((key) => shown?.includes(key) === false) && '内容已修改，未提交；请再次点击') ||
    // Last: it parks a running analysis.
    (plan.left.length === 0 && guardOlderSetRequests(designer, 'generation'));
  if (refusal) return designer.say(refusal);
  const rows = index ? [index] : items.map((item) => item.index);
  designer.set({
    quoteFailure: noMessage,
    pressed: plan,
    deleted: null,
    ...withRowsTaken(designer.state, rows, surroundings.now()),
  });
  const send = state.model === 'image_gpt_2_5' ? startSetV2Generation : runLegacySetGeneration;
  const order = () => (plan.left.length > 0 ? continueLeft(designer, plan) : send(designer, items, plan));
  const { asked } = plan;
  const replaced = replacedImages(state, rows);
  const place = [SET_PAGE, designer.businessMode] as const;
  await whileReplacing(place, { asked, replaced }, designer.poster, order).catch((error) =>
    designer.say(failureMessage(error), 'generation_failed'),
  );
  designer.set({ pressed: null });
}
