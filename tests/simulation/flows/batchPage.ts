/*
 * Simulates presses on the batch page for a few numbered lines, with either an image model or
 * video chosen for all of them. `itemFlow` receives the lines and the way to open a session, and
 * each session joins a runner, a press helper and a recovery for legacy videos. A press first
 * settles which settings apply, then builds the form, the keyed lines and the routes from those
 * same settings.
 */
import { rememberPress } from '../../../pages/forms/batch/lastPress';
import { type BatchForm, newBatchForm, usesVessa35 } from '../../../pages/product/batch/BatchForm';
import { isLegacyBatchLine } from '../../../pages/product/batch/batchGroups';
import { keyedBatchLines } from '../../../pages/product/batch/batchLineRequest';
import { batchRoutes } from '../../../pages/product/batch/batchRoutes';
import { prepareDetailCollage } from '../../../pages/product/batch/buildDetailGpt25Lines';
import { LegacyVideoRecovery } from '../../../pages/tasks/recovery/LegacyVideoRecovery';
import { aPhoto } from '../forms/photoPages';
import { takenSettings } from '../forms/takenSettings';
import { isRunning, isUnanswered } from '../items/ItemUser';
import { itemFlow, photoOfRequest } from '../items/itemFlow';
import { startPress } from '../items/startPress';
import { startRunner } from '../items/startRunner';

const LINES = ['01', '02', '03'];

const first = { imageRatio: '3:4', videoDuration: '6' };
const entered = { imageRatio: '16:9', videoDuration: '4' };

/** A line is named by its photo, or by the slot that holds its script. */
function fillForm(model: string, items: readonly string[], taken: typeof first): BatchForm {
  const form = newBatchForm('domestic', model === 'video' ? 'video' : 'detail');
  // A script keeps the slot of its line, so `['02']` gives `['', '脚本 02', '']`. Closing the gap
  // would name the script after another line.
  const videoScripts = LINES.map((line) => (items.includes(line) ? `脚本 ${line}` : ''));
  const settings = model === 'video' ? { videoScripts } : { imageModel: model };
  const files = items.map((line) => aPhoto(`${line}.png`));
  return { ...form, files, draft: { ...form.draft, ...settings, ...taken, outputDir: '/batch' } };
}

/** Detail lines on both routes, and video lines. */
export const batchPage = itemFlow({ name: 'batchPage', histories: 40 }, ({ chance }) => {
  const model = chance.pick(['image_gpt', 'image_nanoBanana2', 'image_gpt_2_5', 'video']);
  // Video can take all three lines, while the image models stop at two.
  const all = LINES.slice(0, chance.between(1, model === 'video' ? 3 : 2));
  return {
    items: all,
    // The first two digits of a card's title name its line, so `02.png` belongs to `02`. A title
    // without them gives an empty name.
    itemOfCard: ({ title = '' }) => /\d\d/.exec(title)?.[0] ?? '',
    itemOfRequest: photoOfRequest,
    open(signIn) {
      const { api, session } = signIn;
      const workflow = { page: 'batch', workspace: 'detail' } as const;
      const runner = startRunner(signIn, workflow, { prepareResult: prepareDetailCollage });
      const page = startPress(signIn, workflow.page, runner);
      const recovery = new LegacyVideoRecovery(api, session.actor_user_id, isLegacyBatchLine);
      recovery.start();
      return {
        ...page,
        waitsFor: (task) => isUnanswered(task) || isRunning(task),
        press(items, isImpatient) {
          const place = ['batch', 'domestic'] as const;
          // Keys are computed from a whole form, so they can be worked out again for any settings.
          // `takenSettings`, the order itself and `rememberPress` all use this one path, which
          // keeps their keys comparable.
          const linesWith = (settings: typeof first) => keyedBatchLines(fillForm(model, items, settings), []);
          const keysWith = (settings: typeof first) => linesWith(settings).map(({ key }) => key);
          const taken = takenSettings(place, keysWith, isImpatient || items.length < all.length, {
            first,
            entered,
          });
          const form = fillForm(model, items, taken);
          const filled = {
            sources: linesWith(taken),
            keys: keysWith(taken),
            // Passed as a function, so the press is not remembered merely by filling in the order.
            remember: () => rememberPress(place, taken, keysWith),
            isV2: usesVessa35(form),
            outputDir: form.draft.outputDir,
          };
          return page.press(filled, batchRoutes(api, session, form, []), isImpatient);
        },
        // This replaces the `close` spread from `page`, so it has to call that one itself as well
        // as stop the recovery started above.
        close() {
          recovery.stop();
          page.close();
        },
      };
    },
  };
});
