/*
 * Combines the history page with four kinds of image form. The forms come from `startForms`, whose
 * redo callback goes through the history of the session. `open` wraps the form user so that it can
 * start later than the page, and until then the history is alone in following open work.
 */
import type { Fault, Flow, FlowSession } from '../Flow';
import { batchForm } from '../forms/batchForm';
import { startForms } from '../forms/formFlow';
import { imagePageForm } from '../forms/imagePageForm';
import { legacyForm } from '../forms/legacyForm';
import { fillWhitePage } from '../forms/photoPages';
import type { FormKinds } from '../forms/SimulatedForm';
import { workflowForm } from '../forms/workflowForm';

const white = batchForm({ page: 'white', workspace: 'white_bg' }, fillWhitePage);
const collage = workflowForm({ page: 'batch', workspace: 'product_main' });
const KINDS: FormKinds = [
  { make: collage, models: ['image_gpt_2_5'], most: 1, kind: 'collage' },
  { make: legacyForm, models: ['image_nanoBanana2', 'image_gpt'], most: 3 },
  { make: imagePageForm, models: ['image_nanoBanana2', 'image_gpt_2_5'], most: 2 },
  { make: white, models: ['image_nanoBanana2', 'image_gpt_2_5'], most: 2, kind: 'batch' },
];

/** Often the user looks at the history first, and it alone follows what was left open; pictures are redone there. */
export const historyPage: Flow = {
  name: 'historyPage',
  histories: 120,
  start(world) {
    const { chance, time } = world;
    const forms = startForms(world, KINDS, 3, (task, { history }) => history.redo(task));
    return {
      ...forms,
      readsHistory: true,
      open(signIn) {
        // In about half of the openings the forms wait 10,000 to 90,000 units of the simulated
        // clock; in the others they open at the first act.
        const opensAt = time.now() + (chance.happens(0.5) ? chance.between(10_000, 90_000) : 0);
        let user: FlowSession | undefined;
        return {
          act() {
            // `??=` opens the forms once for this session, and later acts reuse the same user.
            if (time.now() >= opensAt) user ??= forms.open(signIn);
            user?.act();
          },
          look: () => forms.look(signIn.account),
          // Unopened forms count as unfinished, so the session does not look complete during the
          // delay.
          unfinished: () => user?.unfinished() ?? ['the image pages are not open'],
          close: () => user?.close(),
          // A getter, because the form user's faults exist only after the forms have opened. A
          // list built here once would lack them.
          get faults(): Fault[] {
            const saveAgain = () => signIn.history.resaveAny();
            return [...(user?.faults ?? []), [32, 'the user saves again from the history', saveAgain]];
          },
        };
      },
    };
  },
};
