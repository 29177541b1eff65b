import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import capabilities from '../../../service/capabilities/generation-v2.json';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { mergePendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import { aPendingRequest, POSTER } from '../../tasks/testing/aPendingRequest';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { aResult, imageCalls } from '../../tasks/testing/imageCalls';
import { firstNavigation, show } from '../navigation';
import type { ShellState } from '../Shell';
import { followOpenRequests } from './followOpenRequests';

beforeEach(() => {
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('an accepted picture is followed while only the home page is open, and left to its own page', async () => {
  const host = fakeSaving();
  const api = imageCalls(capabilities);
  const generationQueryPath = '/client/generation-v2/tasks/v2_poster-1';
  const accepted = {
    generationSubmissionState: 'unknown',
    taskId: 'v2_poster-1',
    generationQueryPath,
  } as const;
  const request = aPendingRequest(accepted, { quote_fingerprint: 'price' });
  mergePendingImageRequests('domestic', [request], undefined, POSTER);
  const shell = createStore(() => ({ navigation: firstNavigation }) as ShellState);
  const queriesWithin = async (seconds: number) => {
    api.queryTask.mockClear();
    await vi.advanceTimersByTimeAsync(seconds * 1_000);
    return api.queryTask.mock.calls.length;
  };

  followOpenRequests(api as unknown as ApiClient, shell);
  expect(await queriesWithin(10)).toBeGreaterThan(2);
  shell.setState({ navigation: show(firstNavigation, { businessMode: 'domestic', page: 'poster' }) });
  followOpenRequests(api as unknown as ApiClient, shell);
  expect(await queriesWithin(10)).toBe(0);

  // The code that prepares a page's pictures loads in real time.
  vi.useRealTimers();
  shell.setState({ navigation: firstNavigation });
  api.queryTask.mockImplementation(async () => aResult('poster-1'));
  followOpenRequests(api as unknown as ApiClient, shell);
  await expect.poll(() => host.saved).toHaveLength(1);
});
