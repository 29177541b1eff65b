/*
 * Plays a batch page for the simulated user. A page exists only between open and close, and calls
 * outside that time do nothing or report nothing open. Each press fills in the form from the wish
 * and hands it to the page with its routes.
 */
import type { ApiClient } from '../../../pages/api/ApiClient';
import type { BatchForm, BatchRoutes } from '../../../pages/forms/batch/PictureBatch';
import type { ImageWorkflow } from '../../../pages/tasks/generation-v2/imageWorkflows';
import { startPress } from '../items/startPress';
import { startRunner } from '../items/startRunner';
import type { MakeForm } from './SimulatedForm';
import { promptOf, type Wish } from './Wish';
import { isNotKnownAsMade } from './workflowForm';

/** A batch page's form, filled in for a wish. */
export interface FilledBatch extends BatchForm<File> {
  routes(api: ApiClient): BatchRoutes<File>;
}

/** A page that makes many pictures with one press: each press asks for those that are missing. */
export const batchForm =
  (workflow: ImageWorkflow, fill: (wish: Wish) => FilledBatch): MakeForm =>
  (signIn) => {
    const start = () => startPress(signIn, workflow.page, startRunner(signIn, workflow));
    let page: ReturnType<typeof start> | undefined;
    let shown = '';
    function press(wish: Wish, isImpatient = false): void {
      const text = [promptOf(wish), ...wish.photos].join();
      // Another prompt or photo selection counts as an edit, made before the press: going from two
      // photos to one edits, while repeating the same selection doesn't.
      if (shown !== text) page?.edit();
      shown = text;
      const form = fill(wish);
      void page?.press(form, form.routes(signIn.api), isImpatient);
    }
    return {
      // Reads the runner's pending requests at each call, so the answer follows the current page.
      waitsFor: (task) => isNotKnownAsMade(page?.runner().pending ?? [])(task),
      open() {
        page = start();
      },
      close() {
        page?.close();
        page = undefined;
        // Makes the first press after reopening count as an edit.
        shown = '';
      },
      press: (wish) => press(wish),
      pressForMissing: (wish) => press(wish, true),
      unfinished: () => page?.unfinished() ?? [],
      edit: () => page?.edit(),
      cancel: () => page?.cancel(),
    };
  };
