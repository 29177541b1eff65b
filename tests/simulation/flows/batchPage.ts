import { type BatchForm, newBatchForm, usesVessa35 } from '../../../pages/product/batch/BatchForm';
import { isLegacyBatchLine } from '../../../pages/product/batch/batchGroups';
import { batchLineKeys } from '../../../pages/product/batch/batchLineRequest';
import {
  buildDetailGpt25Lines,
  prepareDetailCollage,
} from '../../../pages/product/batch/buildDetailGpt25Lines';
import { planBatchLines } from '../../../pages/product/batch/planBatchLines';
import { startBatchRun } from '../../../pages/product/batch/startBatchRun';
import { picturesFor, planOrder } from '../../../pages/tasks/generation-v2/planOrder';
import { pageHistory } from '../../../pages/tasks/records/generationTaskStore';
import { LegacyVideoRecovery } from '../../../pages/tasks/recovery/LegacyVideoRecovery';
import { aPhoto } from '../forms/photoPages';
import { isLeftAlone, isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow, photoOfRequest } from '../items/itemFlow';
import { startRunner } from '../items/startRunner';

const LINES = ['01', '02', '03'];

/** A line is named by its photo, or by the slot that holds its script. */
function fillForm(model: string, items: readonly string[]): BatchForm {
  const form = newBatchForm('domestic', model === 'video' ? 'video' : 'detail');
  const videoScripts = LINES.map((line) => (items.includes(line) ? `脚本 ${line}` : ''));
  const settings = model === 'video' ? { videoScripts } : { imageModel: model };
  const files = items.map((line) => aPhoto(`${line}.png`));
  return { ...form, files, draft: { ...form.draft, ...settings, outputDir: '/batch' } };
}

/** Detail lines on both routes, and video lines. */
export const batchPage = itemFlow({ name: 'batchPage', histories: 40 }, ({ chance }) => {
  const model = chance.pick(['image_gpt', 'image_nanoBanana2', 'image_gpt_2_5', 'video']);
  return {
    items: LINES.slice(0, chance.between(1, model === 'video' ? 3 : 2)),
    itemOfCard: ({ title = '' }) => /\d\d/.exec(title)?.[0] ?? '',
    itemOfRequest: photoOfRequest,
    open(signIn) {
      const { api, session } = signIn;
      const workflow = { page: 'batch', workspace: 'detail' } as const;
      const { runner, ...page } = startRunner(signIn, workflow, { prepareResult: prepareDetailCollage });
      const recovery = new LegacyVideoRecovery(api, session.actor_user_id, isLegacyBatchLine);
      recovery.start();
      return {
        ...page,
        waitsFor: (task) => isUnanswered(task) || isRunning(task),
        async press(items, isImpatient) {
          const form = fillForm(model, items);
          const lines = planBatchLines(form, []);
          const keys = batchLineKeys(form, [], lines);
          const { beginQuote, pending } = runner();
          const plan = planOrder(keys, pending, pageHistory('batch', 'domestic'));
          if (isLeftAlone(plan, isImpatient)) return;
          const named = lines.map((line, place) => ({ line, place, key: keys[place] ?? '' }));
          const linesOf = (asked: readonly string[]) => picturesFor(asked, named, keys);
          if (!usesVessa35(form)) return startBatchRun(api, session, form, [], linesOf(plan.asked)).submitted;
          return beginQuote((asked) => buildDetailGpt25Lines(api, session, form, linesOf(asked)), {
            asked: plan.asked,
            outputDir: '/batch',
          });
        },
        close() {
          recovery.stop();
          page.close();
        },
      };
    },
  };
});
