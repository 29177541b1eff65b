import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { PlainRecord } from '../../../contracts/values/records';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { type LegacyPageApi, submitLegacyPageRequest } from '../../tasks/legacy/legacyPageRequest';
import { loadLegacyPending } from '../../tasks/pose-receipts/legacyJournal';
import { loadGenerationTasks } from '../../tasks/records/generationTaskStore';
import { fakeSaving } from '../../tasks/testing/fakeSaving';
import { LegacyGenerationRunner } from '../runner/LegacyGenerationRunner';
import type { LegacyCalls } from '../runner/RunnerContext';
import { buildOutfitTaskDraft } from './buildOutfitTaskDraft';

const session = { actor_user_id: 7, access_token: 'token' };
const reference = (id: string) => ({ id, name: id, url: `https://photos.test/${id}` });
const anOutfit = (id: string) =>
  buildOutfitTaskDraft({
    id,
    batchId: 'batch',
    pair: { id, garmentId: 'dress', modelId: 'base' },
    garment: reference('dress'),
    model: reference('base'),
    businessMode: 'domestic',
    session,
    settings: { model: 'image_nanoBanana2', resolution: '1K', ratio: '3:4', requirements: '' },
    outputDir: '/out',
  });

/** Page storage that counts what is written, and that can run out of room. */
function meteredStorage() {
  const values = new Map<string, string>();
  const used = () => [...values.values()].reduce((sum, value) => sum + value.length, 0);
  let room = Infinity;
  const storage = {
    ...memoryStorage(values),
    written: 0,
    setItem(key: string, value: string) {
      if (used() + value.length - (values.get(key)?.length ?? 0) > room)
        throw new Error('QuotaExceededError');
      storage.written += value.length;
      values.set(key, value);
    },
    fill() {
      room = used();
    },
    free() {
      room = Infinity;
    },
  };
  return storage;
}

const taskIdOf = ({ client_request_id: id }: PlainRecord) => `image_${id}`;
const submitGeneration = vi.fn(async (body: PlainRecord, beforeSend?: (body: PlainRecord) => void) => {
  beforeSend?.(body);
  return { task_id: taskIdOf(body), status: '1' };
});
const api = {
  submitGeneration,
  queryTask: async (id: string) => ({ task_id: id, status: '2', result_urls: [`https://files.test/${id}`] }),
} as unknown as LegacyCalls & LegacyPageApi;

/** Each sends a batch, and resolves to the page's message once all of it was answered or refused. */
const ROUTES: Record<string, () => (ids: string[]) => Promise<string>> = {
  'the outfit runner': () => {
    const runner = new LegacyGenerationRunner({
      apiClient: api,
      businessMode: 'domestic',
      page: 'outfit_batch',
      draftRevisionRef: { current: 0 },
    });
    runner.start();
    return async (ids) => {
      await runner.submitTasks(async () => ids.map(anOutfit));
      return runner.getState().message.text;
    };
  },
  'legacy page requests': () => async (ids) => {
    const submit = (id: string) => {
      const { regenerateRequest, ...task } = anOutfit(id);
      const prepare = () => regenerateRequest.payload;
      return submitLegacyPageRequest({ api, task: { ...task, page: 'white' }, prepare }).answered;
    };
    const [first] = await Promise.all(ids.map(submit));
    return first?.message ?? '';
  },
};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.unstubAllGlobals());

describe.each(Object.entries(ROUTES))('%s', (_, openRoute) => {
  async function sendBatch(count: number) {
    vi.clearAllTimers();
    submitGeneration.mockClear();
    const storage = meteredStorage();
    openTestPage(storage);
    beginAccountScope(session);
    const host = fakeSaving();
    const send = openRoute();
    await send(Array.from({ length: count }, (_, index) => `request-${index}`));
    return { storage, host, send };
  }

  test('the characters written for each request do not grow with the batch', async () => {
    const writtenFor = async (count: number) => {
      const { storage, host } = await sendBatch(count);
      await vi.advanceTimersByTimeAsync(15_000);
      expect(host.saved).toHaveLength(count);
      return storage.written;
    };
    // Differences, because the first request also writes the reserve.
    const [small, medium, large] = [await writtenFor(10), await writtenFor(20), await writtenFor(100)];
    expect((large - medium) / 80).toBeLessThan(((medium - small) / 10) * 1.5);
  });

  test.each([1, 100])('full storage records the results of %i sent, and refuses the next', async (count) => {
    const { storage, host, send } = await sendBatch(count);
    storage.fill();
    expect(await send(['refused'])).toMatch(/存储空间|磁盘空间/);
    await vi.advanceTimersByTimeAsync(15_000);
    expect([submitGeneration.mock.calls.length, host.saved.length]).toEqual([count, count]);

    openTestPage(storage);
    const paths = loadGenerationTasks().flatMap(({ details }) => details?.已保存路径 ?? []);
    expect([paths.sort(), loadLegacyPending('domestic')]).toEqual([host.saved.sort(), []]);
  });

  test('sends again once there is room', async () => {
    const { storage, send } = await sendBatch(1);
    storage.fill();
    await send(['refused']);
    storage.free();
    await send(['accepted']);
    expect(submitGeneration.mock.calls.map(([body]) => taskIdOf(body))).toEqual([
      'image_request-0',
      'image_accepted',
    ]);
  });
});
