import type { ApiClient } from '../../../pages/api/ApiClient';
import { type BatchForm, type BatchRoutes, PictureBatch } from '../../../pages/forms/batch/PictureBatch';
import { GenerationV2Workflow } from '../../../pages/tasks/generation-v2/GenerationV2Workflow';
import type { ImageWorkflow } from '../../../pages/tasks/generation-v2/imageWorkflows';
import type { MakeForm } from './SimulatedForm';
import { promptOf, type Wish } from './Wish';
import { isNotKnownAsMade } from './workflowForm';

/** A batch page's form, filled in for a wish. */
export interface FilledBatch extends BatchForm<File> {
  routes(api: ApiClient): BatchRoutes<File>;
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
    const batch = new PictureBatch<File>(apiClient, pendingWorkflow.page, 'domestic', '');
    let leave = () => {};
    let shown = '';
    return {
      waitsFor: isNotKnownAsMade(workflow),
      open() {
        workflow.start();
        leave = batch.start();
      },
      close() {
        workflow.stop();
        leave();
        shown = '';
      },
      press(wish) {
        const text = [promptOf(wish), ...wish.photos].join();
        if (shown !== text) workflow.invalidateQuote();
        shown = text;
        const form = fill(wish);
        const { pending, busy } = workflow.getState();
        const { next } = batch.read(form, pending);
        const { beginQuote, recoverPending } = workflow;
        void batch.press(form, next, form.routes(apiClient), { beginQuote, recoverPending, busy, pending });
      },
      edit: () => workflow.invalidateQuote(),
      cancel: () => void workflow.cancelPending(),
    };
  };
