import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import capabilities from '../../../service/capabilities/generation-v2.json';
import { pendingMessages } from '../../agents/runtime/pendingMessages';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { PendingRunJournal } from '../../canvas/runs/PendingRunJournal';
import { pendingJournal } from '../../digital-human/tasks/pendingJournal';
import { mergePendingImageRequests } from '../../tasks/generation-v2/imageJournal';
import { storedTask, writeGenerationTasks } from '../../tasks/records/generationTaskStore';
import { aPendingRequest, POSTER } from '../../tasks/testing/aPendingRequest';
import { aTask } from '../../tasks/testing/aTask';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { aResult, imageCalls } from '../../tasks/testing/imageCalls';
import { firstNavigation, show } from '../navigation';
import type { RootState } from '../RootStore';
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

const session = { access_token: 'token', actor_user_id: 1 };
const openRoot = () =>
  Object.assign(
    createStore(() => ({ navigation: firstNavigation }) as RootState),
    { keepPage: vi.fn() },
  );
const follow = (api: object, root: ReturnType<typeof openRoot>) =>
  followOpenRequests(api as ApiClient, session, root);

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
  const root = openRoot();
  const queriesWithin = async (seconds: number) => {
    api.queryTask.mockClear();
    await vi.advanceTimersByTimeAsync(seconds * 1_000);
    return api.queryTask.mock.calls.length;
  };

  follow(api, root);
  expect(await queriesWithin(10)).toBeGreaterThan(2);
  root.setState({ navigation: show(firstNavigation, { businessMode: 'domestic', page: 'poster' }) });
  follow(api, root);
  expect(await queriesWithin(10)).toBe(0);

  // The code that prepares a page's pictures loads in real time.
  vi.useRealTimers();
  root.setState({ navigation: firstNavigation });
  api.queryTask.mockImplementation(async () => aResult('poster-1'));
  follow(api, root);
  await expect.poll(() => host.saved).toHaveLength(1);
});

test('sets end, unsent outfits are cancelled, lost requests are looked up, and the agent is opened hidden', async () => {
  vi.useRealTimers();
  const set = { page: 'ecommerce_set_designer', businessMode: 'domestic', ownerKey: '1' } as const;
  const resultImages = ['https://r.test/1.png'];
  const image = { id: 'set-1', generationBatchId: 'set', taskId: 'task', details: { 结果序号: '1/1' } };
  writeGenerationTasks([
    aTask({ ...set, id: 'set', generationBatchId: 'set', status: '生成中', outputCount: '1' }),
    aTask({ ...set, ...image, status: '已完成', resultImages }),
  ]);
  const scope = currentAccountScope();
  const outfits = { page: 'outfit_batch', workspace: 'poster' } as const;
  const image_refs = ['garment', 'model'].map((name) => ({ asset_id: name, role: 'reference_image' }));
  const unsent = aPendingRequest({ id: 'outfit', page: 'outfit_batch' }, { image_refs });
  mergePendingImageRequests('domestic', [unsent], scope, outfits);
  const signed = { signature: 's', fileSignature: 's' };
  const voice = { kind: 'tts', clientRequestId: 'voice', ...signed, body: {}, createdAt: 1 } as const;
  pendingJournal.put(voice, scope);
  const request = { expected_revision: 1, client_op_id: 'run' };
  new PendingRunJournal('board:1', scope).put({
    nodeId: 'card',
    request,
    snapshot: { editor: {}, references: [] },
  });
  const body = { text: '海报', client_request_id: 'message', references: [], context: {} };
  pendingMessages.put({ conversationId: 'chat', body, files: [] }, scope);

  const calls = {
    ...imageCalls(capabilities),
    getCanvas: vi.fn(async () => Promise.reject(new ApiRequestError(404, {}))),
    listDigitalHumanTtsTasks: async () => ({ items: [{ task_id: 't', client_request_id: 'voice' }] }),
    getDigitalHumanTtsTask: async () => ({ task_id: 't', status: 'running' }),
  };
  const root = openRoot();
  const stop = follow(calls, root);
  await expect.poll(() => storedTask('set')?.status).toBe('已完成');
  await expect.poll(() => storedTask('outfit')?.status).toBe('已取消生成');
  await expect.poll(() => pendingJournal.read()).toEqual([]);
  await expect.poll(() => calls.getCanvas.mock.calls).toEqual([['board:1']]);
  expect(root.keepPage).toHaveBeenCalledWith({ businessMode: 'domestic', page: 'ai_agent_workflow' });
  stop();
});
