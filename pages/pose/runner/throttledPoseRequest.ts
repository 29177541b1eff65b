import { createLimiter } from '../../../contracts/values/createLimiter';
import { pageWide } from '../../base/surroundings';
import { wait } from '../../base/wait';

export const POSE_REQUEST_CONCURRENCY = 4;
const START_INTERVAL_MS = 500;

const throttle = pageWide(() => ({
  limit: createLimiter(POSE_REQUEST_CONCURRENCY),
  nextStart: Promise.resolve(),
  open: 0,
}));

export const isPoseThrottleBusy = (): boolean => throttle().open > 0;

/** Spaces out the lookups and queries of large pose batches, in arrival order and across all runners of the page. */
export async function throttledPoseRequest<Result>(request: () => Promise<Result>): Promise<Result> {
  const state = throttle();
  state.open += 1;
  try {
    return await state.limit(async () => {
      const start = state.nextStart;
      state.nextStart = start.then(() => wait(START_INTERVAL_MS));
      await start;
      return request();
    });
  } finally {
    state.open -= 1;
  }
}
