/*
 * Plays a page that takes one order at a time. A press builds a task and a request body from the
 * wish, both under one new request id, and passes them to `submitLegacyPageRequest`. Presses that
 * come before `answered` resolves are dropped, not queued.
 */
import { makeClientRequestId } from '../../../pages/base/requestIds';
import { wait } from '../../../pages/base/wait';
import { submitLegacyPageRequest } from '../../../pages/tasks/legacy/legacyPageRequest';
import { aTask } from '../../../pages/tasks/testing/aTask';
import type { MakeForm } from './SimulatedForm';
import { promptOf } from './Wish';

/** A page of the legacy models: its button is disabled until the service has answered. */
export const legacyForm: MakeForm = ({ api }) => {
  let isBusy = false;
  return {
    open() {},
    close() {},
    press(wish) {
      if (isBusy) return;
      // Set before anything asynchronous starts, so a second press in the same turn is already
      // turned away.
      isBusy = true;
      const { model, count } = wish;
      const prompt = promptOf(wish);
      const id = makeClientRequestId('poster');
      const { answered } = submitLegacyPageRequest({
        api,
        task: aTask({
          id,
          page: 'poster',
          selectedClientModel: model,
          outputDir: '/poster',
          outputCount: String(count),
          status: '上传素材',
          details: { pictureKey: prompt },
        }),
        // The card keeps its first status during the wait, then moves to 40 before the body is
        // returned.
        async prepare(say) {
          await wait(1_000);
          say({ status: '提交任务', progress: 40 });
          return {
            ...{ model, prompt, client_request_id: id, output_count: count },
            ...{ business_mode: 'domestic', workspace: 'poster' },
          };
        },
      });
      void answered.then(() => {
        isBusy = false;
      });
    },
    edit() {},
    cancel() {},
  };
};
