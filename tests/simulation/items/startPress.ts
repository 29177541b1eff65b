import type { BusinessMode } from '../../../contracts/values/businessMode';
import type { PageKey } from '../../../contracts/values/pages';
import {
  type BatchForm,
  type BatchRoutes,
  type OrderRunner,
  PictureBatch,
} from '../../../pages/forms/batch/PictureBatch';
import { pageTasks } from '../../../pages/tasks/records/generationTaskStore';
import { isAt } from '../../../pages/tasks/records/requestStage';
import { canReplayTask } from '../../../pages/tasks/replay/canReplayTask';
import { replayTask } from '../../../pages/tasks/replay/replayTask';
import type { SignIn } from '../Flow';
import { isLeftAlone } from './ItemUser';

const noRoutes: BatchRoutes<unknown> = { legacy: async () => [], v2: async () => [] };

/** What `startRunner` gives, or the same for several runners. */
interface Runners {
  runner(): OrderRunner;
  edit(): void;
  close(): void;
}

/**
 * The paid button of a page with a `PictureBatch`, without React. Between seeing the form and pressing the button, the
 * user sometimes regenerates one of its failed pictures.
 */
export function startPress<Page extends Runners>({ api, session }: SignIn, name: PageKey, page: Page) {
  const place: [PageKey, BusinessMode] = [name, 'domestic'];
  const batch = new PictureBatch<unknown>(api, ...place, '任务正在处理');
  const leave = batch.start();

  function regenerateOne(keys: readonly string[]): void {
    const failed = pageTasks(...place).find(
      (task) => keys.includes(task.details?.pictureKey ?? '') && isAt(task, 'failed') && canReplayTask(task),
    );
    if (failed) replayTask(failed, api, session).catch(() => {});
  }

  return {
    ...page,
    hasMemory: true,
    press<Source>(
      form: BatchForm<Source>,
      routes: BatchRoutes<Source>,
      isImpatient = false,
    ): Promise<unknown> {
      const { next } = batch.read(form, page.runner().pending);
      if (isLeftAlone(next, isImpatient)) return Promise.resolve(next.note);
      if (Math.random() < 0.2) regenerateOne(next.asked);
      return batch.press(form, next, routes, page.runner());
    },
    /** The button of the empty form. */
    continueUnsent(): Promise<void> {
      const empty = { sources: [], keys: [], isEmpty: true, isV2: true, outputDir: '' };
      return batch.press(empty, batch.read(empty, page.runner().pending).next, noRoutes, page.runner());
    },
    /** A page at rest warns of nothing. */
    unfinished(): string[] {
      const { text, tone } = batch.getState().message;
      return tone === 'warning' ? [`${name} still says: ${text}`] : [];
    },
    edit(): void {
      page.edit();
      batch.formChanged();
    },
    close(): void {
      leave();
      page.close();
    },
  };
}
