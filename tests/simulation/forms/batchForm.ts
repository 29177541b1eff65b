import type { ApiClient } from '../../../pages/api/ApiClient';
import { withMinimumDuration } from '../../../pages/base/withMinimumDuration';
import { nextPress } from '../../../pages/forms/batch/nextPress';
import { PictureOutcomes } from '../../../pages/forms/batch/PictureOutcomes';
import { GenerationV2Workflow } from '../../../pages/tasks/generation-v2/GenerationV2Workflow';
import { pendingTasksForDraft } from '../../../pages/tasks/generation-v2/generationDraftKey';
import type { ImageWorkflow } from '../../../pages/tasks/generation-v2/imageWorkflows';
import type { PendingImageRequest } from '../../../pages/tasks/generation-v2/PendingImageRequest';
import { followLegacyPageTask } from '../../../pages/tasks/legacy/legacyPageRequest';
import { needsLegacyRecovery } from '../../../pages/tasks/legacy/needsLegacyRecovery';
import { pageTasks } from '../../../pages/tasks/records/generationTaskStore';
import type { MakeForm } from './SimulatedForm';
import { promptOf, type Wish } from './Wish';

/** A batch page's form, filled in for a wish. */
export interface FilledBatch {
  photos: readonly File[];
  keyOf(photo: File): string;
  /** Set only for Vessa 3.5. */
  draftKey: string | undefined;
  legacy(api: ApiClient, photos: File[]): Promise<unknown>;
  v2(api: ApiClient, photos: File[]): Promise<PendingImageRequest[]>;
}

/** A page that makes many pictures with one press: each press asks for those that are missing. */
export const batchForm =
  (pendingWorkflow: ImageWorkflow, fill: (wish: Wish) => FilledBatch): MakeForm =>
  (apiClient) => {
    const draftRevisionRef = { current: 0 };
    const workflow = new GenerationV2Workflow({
      apiClient,
      businessMode: 'domestic',
      pendingWorkflow,
      page: () => ({ draftRevisionRef }),
    });
    let shown = '';
    const outcomes = new PictureOutcomes(pendingWorkflow.page, 'domestic');
    outcomes.retain();
    let isSending = false;
    return {
      waitsFor: () => true,
      open() {
        workflow.start();
        const open = pageTasks(pendingWorkflow.page, 'domestic').filter(
          (task) => task.taskId && needsLegacyRecovery(task, Infinity),
        );
        for (const task of open) void followLegacyPageTask({ api: apiClient }, task);
      },
      close: () => workflow.stop(),
      press(wish) {
        const text = [promptOf(wish), ...wish.photos].join();
        if (shown !== text) {
          workflow.invalidateQuote();
          outcomes.sourcesChosen();
        }
        shown = text;
        const { photos, keyOf, draftKey, legacy, v2 } = fill(wish);
        const tasks = pageTasks(pendingWorkflow.page, 'domestic');
        const { pending, busy } = workflow.getState();
        const pictures = outcomes.of(photos, keyOf, tasks, pending);
        const next = nextPress(pictures, draftKey ? pendingTasksForDraft(pending, draftKey) : []);
        if (isSending || busy || next.isUnderWay) return;
        isSending = true;
        outcomes.pressed();
        const sent = draftKey
          ? workflow.beginQuote(() => v2(apiClient, next.sources), { draftKey })
          : legacy(apiClient, next.sources);
        void withMinimumDuration<unknown>(sent).finally(() => {
          isSending = false;
        });
      },
      edit: () => workflow.invalidateQuote(),
      cancel: () => void workflow.cancelPending(),
    };
  };
