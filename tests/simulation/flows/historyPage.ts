import {
  type HistoryEntry,
  historyEntries,
  replaySourceForImage,
} from '../../../pages/history/results/HistoryEntry';
import { HistoryStore } from '../../../pages/history/results/HistoryStore';
import { cardState } from '../../../pages/tasks/cards/cardState';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import { loadGenerationTasks } from '../../../pages/tasks/records/generationTaskStore';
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

/** The history page beside the image pages: it refreshes and saves by itself, and the user re-saves and redoes there. */
export const historyPage: Flow = {
  name: 'historyPage',
  histories: 120,
  start(world) {
    const { chance, time, log, service } = world;
    /** The request id of every press of 重新保存. */
    const resaved: unknown[] = [];
    let page: HistoryStore;
    const entries = () => historyEntries(loadGenerationTasks(), page.getState().serverEntries);
    const entryOf = ({ id }: GenerationTask) => entries().find(({ task }) => task?.id === id);

    function redo(task: GenerationTask): void {
      const entry = entryOf(task);
      const source = entry && replaySourceForImage(entry, entry.images[0] ?? '', loadGenerationTasks());
      if (source) void page.redoSingleImage(entry, source);
    }

    function resave(entry: HistoryEntry | undefined): void {
      if (!entry || page.getState().savingKeys.includes(entry.key)) return;
      log(`the user saves ${entry.key} again`);
      resaved.push(entry.task ? entry.task.id : entry.record.client_request_id);
      void page.resaveEntry(entry);
    }

    function resaveAny(): void {
      const shown = entries();
      resave(shown[chance.between(0, shown.length - 1)]);
    }

    /** Nothing repeats a re-save by itself: its card asks the user to. */
    function retryResave(): void {
      const task = loadGenerationTasks().find(
        (each) => resaved.includes(each.id) && cardState(each).step === 'unsaved',
      );
      if (task && chance.happens(0.3)) resave(entryOf(task));
    }

    const forms = startForms(world, KINDS, 3, redo);

    return {
      ...forms,
      open(signIn) {
        // Often the user looks at the history first, and it alone follows what was left open.
        const opensAt = time.now() + (chance.happens(0.5) ? chance.between(10_000, 90_000) : 0);
        let user: FlowSession | undefined;
        page = new HistoryStore(signIn.api, signIn.session, 'domestic');
        page.start();
        return {
          act() {
            if (time.now() >= opensAt) user ??= forms.open(signIn);
            user?.act();
            retryResave();
          },
          look: () => forms.look(signIn.account),
          unfinished: () => user?.unfinished() ?? ['the image pages are not open'],
          close() {
            user?.close();
            page.stop();
          },
          get faults(): Fault[] {
            return [...(user?.faults ?? []), [40, 'the user looks through the history', resaveAny]];
          },
        };
      },
      wantedCopies(picture) {
        const task = service
          .paidTasks()
          .find(({ outputs }) => outputs.some(({ url }) => picture.startsWith(url)));
        // When its stored pictures can't all be saved, a re-save starts again from the service's.
        return 2 * resaved.filter((id) => task && String(id).startsWith(task.clientRequestId)).length;
      },
      bridge: () => ({ getDefaultOutputRoot: async () => '/out' }),
    };
  },
};
