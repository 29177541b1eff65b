import { mergeByKey } from '../../library/poseLibrary';
import type { PoseContext } from './createPoseContext';
import type { PoseTracker } from './createPoseTracker';

/** So that a press ends within seconds. */
const PAGES_PER_PRESS = 20;

/** The account's earlier pose changes, as the service lists them. */
export function createPoseHistory(context: PoseContext, tracker: PoseTracker) {
  const { api, get, set, latestOnly } = context;
  const beginLoad = latestOnly();
  const beginSelect = latestOnly();

  return {
    /** A failure leaves the list as it is: the cards don't depend on it. */
    async reload(): Promise<void> {
      const isLatest = beginLoad();
      const page = await api.listPoseTasks().catch(() => null);
      if (!page || !isLatest()) return;
      set({ history: page.items, historyCursor: page.nextCursor });
      tracker.takeUpListed(page.items);
    },

    /** The service lists the work of all pages together, so many of its pages may hold no pose change. */
    loadMorePoseHistory: () =>
      context.loadMore(async () => {
        const { length: before } = get().history;
        for (let pages = 0; pages < PAGES_PER_PRESS && get().history.length === before; pages += 1) {
          const cursor = get().historyCursor;
          const page = cursor && (await api.listPoseTasks(cursor));
          if (!page || get().historyCursor !== cursor || !context.isCurrent()) return;
          const history = mergeByKey(get().history, page.items, ({ mainTaskId }) => mainTaskId);
          set({ history, historyCursor: page.nextCursor });
          tracker.takeUpListed(page.items);
        }
      }),

    async select(taskId: string): Promise<void> {
      const isLatest = beginSelect();
      try {
        const task = await api.queryPoseTask(taskId);
        if (!isLatest()) return;
        set({ shownTaskId: taskId });
        tracker.applySnapshot(task);
      } catch (error) {
        if (isLatest()) context.sayFailure(error);
      }
    },
  };
}
