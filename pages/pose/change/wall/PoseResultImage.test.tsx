// @vitest-environment happy-dom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../../contracts/errors/ApiRequestError';
import type { PoseSubTask } from '../../../../contracts/pose/PoseTask';
import { poseResultAccessPath } from '../../../../contracts/pose/PoseTask';
import { beginAccountScope } from '../../../base/accountScope';
import { PoseResultImage } from './PoseResultImage';

// React reads this flag to accept `act` in this environment; without it, it logs warnings about
// updates.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('a result whose address could not be read in an outage is there after it', async () => {
  beginAccountScope({ actor_user_id: 1 });
  // The fake clock must be in place before the render, so that the wait before the second query is
  // scheduled on it.
  vi.useFakeTimers();
  class Observer {
    observe: () => void;
    disconnect = () => {};
    constructor(report: (entries: object[]) => void) {
      // Reports from `observe`, not from the constructor: the component's callback uses its own
      // `observer` constant, which isn't assigned until the constructor has returned.
      this.observe = () => report([{ isIntersecting: true }]);
    }
  }
  vi.stubGlobal('IntersectionObserver', Observer);
  const getPoseResultAccess = vi.fn(async () => ({ url: 'https://cdn.test/a.png' }));
  // Just the first call fails; the next one falls back to the implementation above and gets the
  // address.
  getPoseResultAccess.mockRejectedValueOnce(new ApiRequestError(0, { code: 'network_error' }));
  const item = { subTaskId: 's1', resultAccessPath: poseResultAccessPath('t1', 's1') } as PoseSubTask;
  const api = { getPoseResultAccess } as never;
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<PoseResultImage api={api} mainTaskId="t1" item={item} alt="结果" />));
  expect(document.querySelector('img')).toBeNull();
  // The async variant also lets promises settle between timers, which the retry and the state
  // update after it depend on.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(document.querySelector('img')?.src).toBe('https://cdn.test/a.png');
  await act(async () => root.unmount());
  vi.useRealTimers();
});
