/*
 * Plays a page built on `GenerationV2Workflow`, for whichever page and workspace it is given. A
 * press passes `beginQuote` a function that builds the pending request, and the workflow keeps
 * that request in its state. `waitsFor` reads this state back, so that the simulated user relies
 * on what the form knows and not only on the card. A collage workspace also gets grid parameters
 * and a step that cuts the result.
 */
import { makeClientRequestId } from '../../../pages/base/requestIds';
import { wait } from '../../../pages/base/wait';
import { GenerationV2Workflow } from '../../../pages/tasks/generation-v2/GenerationV2Workflow';
import type { ImageWorkflow } from '../../../pages/tasks/generation-v2/imageWorkflows';
import type { GenerationTask } from '../../../pages/tasks/records/GenerationTask';
import { isAt } from '../../../pages/tasks/records/requestStage';
import { sliceMotherImage } from '../../../pages/tasks/saving/sliceResults';
import { aPendingRequest } from '../../../pages/tasks/testing/aPendingRequest';
import type { MakeForm } from './SimulatedForm';
import { promptOf } from './Wish';

/**
 * Two rows by two columns make the four pictures of `display_output_count`. The grid in `cutting`
 * has to stay the same as this one.
 */
const collage = {
  slice_rows: 2,
  slice_cols: 2,
  display_output_count: 4,
  client_result_flow: 'collage_then_client_slice',
};
const cutting = { grids: [{ rows: 2, cols: 2 }], otherGrid: '裁切方式不符', missingTiles: '裁切结果不完整' };

/** With full storage, the form can know that a picture is made whose card still shows it as running. */
export const isNotKnownAsMade =
  (pending: readonly GenerationTask[]) =>
  ({ id }: GenerationTask): boolean =>
    !pending.some((entry) => entry.id === id && isAt(entry, 'saved'));

/** A page of Vessa 3.5, as most of them are built. Product pictures come as a collage of four. */
export const workflowForm =
  (pendingWorkflow: ImageWorkflow): MakeForm =>
  ({ api: apiClient }) => {
    const isCollage = pendingWorkflow.workspace === 'product_main';
    const draftRevisionRef = { current: 0 };
    const workflow = new GenerationV2Workflow({
      apiClient,
      businessMode: 'domestic',
      pendingWorkflow,
      // For other workspaces the spread of false adds nothing, so their results get no cutting
      // step.
      page: () => ({
        draftRevisionRef,
        ...(isCollage && { prepareResult: (task, end) => sliceMotherImage(task, end, cutting) }),
      }),
    });
    let shown = '';
    return {
      // The pending list is fetched at each call; one kept from the opening would miss later
      // requests.
      waitsFor: (task) => isNotKnownAsMade(workflow.getState().pending)(task),
      open: () => workflow.start(),
      close: () => workflow.stop(),
      press(wish) {
        const prompt = promptOf(wish);
        if (shown && shown !== prompt) workflow.invalidateQuote();
        shown = prompt;
        // The id is made after the wait, anew for each run, so two builds never share one. A
        // missing key becomes an empty string.
        const build = async ([pictureKey = '']: readonly string[]) => {
          await wait(1_000);
          const id = makeClientRequestId(pendingWorkflow.page);
          const { page, workspace } = pendingWorkflow;
          return [
            aPendingRequest(
              { id, page, details: { pictureKey } },
              { workspace, prompt, ...(isCollage && { params: collage }) },
            ),
          ];
        };
        void workflow.beginQuote(build, { asked: [prompt] });
      },
      edit: () => workflow.invalidateQuote(),
      cancel: () => void workflow.cancelPending(),
    };
  };
