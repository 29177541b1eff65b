import { createStore } from 'zustand/vanilla';
import type { ApiClient } from '../../../api/ApiClient';
import { makeScopeGuard } from '../../../base/makeScopeGuard';
import { surroundings } from '../../../base/surroundings';
import { noMessage, type Tone } from '../../../ui/Tone';
import { createPosePendingStore } from '../submit/createPosePendingStore';
import { poseFailure } from '../submit/poseErrors';
import { initialPoseState, type PoseState } from './PoseState';

const TRY_AGAIN_MS = 15_000;

export type PoseContext = ReturnType<typeof createPoseContext>;

/** What the parts of one workspace share. Once the account has changed, its state no longer changes. */
export function createPoseContext(api: ApiClient, accountScope: string) {
  const store = createStore<PoseState>(() => initialPoseState);
  const get = store.getState;
  const isCurrent = makeScopeGuard(accountScope);

  function set(patch: Partial<PoseState>): void {
    if (isCurrent()) store.setState(patch);
  }

  const say = (text: string, tone: Tone = 'warning') => set({ message: { text, tone } });
  const sayFailure = (error: unknown, prefix = '') => {
    const message = poseFailure(error);
    set({ message: { ...message, text: prefix + message.text } });
  };
  /** Takes the present message back as soon as this no longer holds. */
  function keepWhile(holds: (state: PoseState) => boolean): void {
    const { message } = get();
    const stop = store.subscribe((state) => {
      if (state.message === message && holds(state)) return;
      stop();
      if (state.message === message) set({ message: noMessage });
    });
  }
  const pending = createPosePendingStore({
    accountScope,
    api,
    onChange: (): void => set({ journal: pending.readAll() }),
  });

  return {
    api,
    accountScope,
    store,
    pending,
    get,
    set,
    isCurrent,
    say,
    sayFailure,
    keepWhile,
    /** Whether a request may have been accepted and is looked up. */
    isReconnecting: ({ journal }: PoseState) => journal.some(({ status }) => status === 'submit_unknown'),

    /** For loads that supersede each other: each call returns the test for one, which the next call ends. */
    latestOnly() {
      let latest = 0;
      return () => {
        latest += 1;
        const own = latest;
        return () => own === latest && isCurrent();
      };
    },

    /** Repeats a failed load while the page is shown: without its lists it can't be used. */
    tryAgain: (isLatest: () => boolean, load: () => Promise<void>) =>
      surroundings.after(TRY_AGAIN_MS, () => isLatest() && get().active && void load()),

    /** One load-more action runs at a time, across all lists. */
    async loadMore(load: () => Promise<void>): Promise<void> {
      if (get().isLoadingMore) return;
      set({ isLoadingMore: true });
      await load().catch((error) => sayFailure(error));
      set({ isLoadingMore: false });
    },
  };
}
