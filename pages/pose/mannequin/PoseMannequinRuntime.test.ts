import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import type { ApiClient } from '../../api/ApiClient';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { randomUuid } from '../../base/requestIds';
import { wait } from '../../base/wait';
import { getPoseMannequinRuntime } from './PoseMannequinRuntime';

const MINUTE = 60_000;
const condition = {
  conditionKind: 'mannequin',
  conditionVersion: 'pose-mannequin-condition-v1',
  conditionAssetId: 'c',
};
const lost = new ApiRequestError(0, {}, 'lost');

/** Prepares with `status`; `confirmFailure` rejects the next confirmation, after charging when it is `lost`. */
function fakeMannequins() {
  const service = { status: 'ready', confirmFailure: null as Error | null, charges: [] as string[] };
  const photos = new Map<string, string>();
  const receipts = new Map<string, object>();
  const preparation = async (id: string) => ({
    ...condition,
    preparationId: `pmp_${id}`,
    clientRequestId: id,
    referenceAssetId: photos.get(id),
    status: service.status,
    chargedPoints: '0.00',
  });
  const api = {
    uploadPoseAsset: async (kind: string, file: File) => ({
      assetId: await file.text(),
      kind,
      size: file.size,
    }),
    preparePoseMannequin({ clientRequestId = '', referenceAssetId = '' }) {
      photos.set(clientRequestId, referenceAssetId);
      return preparation(clientRequestId);
    },
    getPoseMannequinPreparation: (id: string) => preparation(id.slice(4)),
    findPoseMannequinPreparationByRequest: vi.fn(preparation),
    async confirmPoseMannequin({ clientRequestId = '', preparationId = '' }) {
      const failure = service.confirmFailure;
      service.confirmFailure = null;
      if (failure && failure !== lost) throw failure;
      const prepared = await preparation(preparationId.slice(4));
      service.charges.push(prepared.referenceAssetId ?? '');
      const receipt = {
        ...prepared,
        clientRequestId,
        conditionReceiptId: 'pm_1',
        cached: false,
        chargedPoints: '0.30',
      };
      receipts.set(clientRequestId, receipt);
      if (failure) throw failure;
      return receipt;
    },
    findPoseMannequinConfirmationByRequest: async (id: string) => receipts.get(id) ?? null,
  };
  return { service, api, photos, runtime: getPoseMannequinRuntime(api as unknown as ApiClient) };
}

beforeEach(() => {
  vi.useFakeTimers();
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});
afterEach(() => vi.useRealTimers());

test('equal photos share one conversion, and ready ones need none', async () => {
  const { service, runtime } = fakeMannequins();
  const files = ['a', 'a', 'ready', ''].map(
    (content) => new File([content], 'pose.png', { type: 'image/png' }),
  );
  await runtime.upload(files, ['ready']);
  expect(service.charges).toEqual(['a']);
  expect(runtime.getSnapshot()).toMatchObject({
    notice: '3 张已可使用，1 张尚未完成，可在待处理列表查看。',
    entries: [],
  });
});

test('too many photos are refused with the reason, and none is uploaded', async () => {
  const { photos, runtime } = fakeMannequins();
  await runtime.upload(Array.from({ length: 11 }, () => new File(['a'], 'a.png', { type: 'image/png' })));
  expect([runtime.getSnapshot().notice, photos.size]).toEqual([expect.stringContaining('一次最多上传'), 0]);
});

test('a confirmation whose reply is lost is looked up, never sent again', async () => {
  const { service, runtime } = fakeMannequins();
  const confirmed = vi.fn();
  runtime.onConfirmed(confirmed);
  service.confirmFailure = lost;
  await expect(runtime.convert('a')).rejects.toBe(lost);
  expect(runtime.getSnapshot().statuses).toEqual({ a: 'confirming' });
  expect(runtime.reconcileLibrary(['a'], [])).toEqual([]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(service.charges).toEqual(['a']);
  expect(confirmed).toHaveBeenCalledOnce();
  expect(runtime.getSnapshot()).toMatchObject({ notice: '姿势状态已更新。', revision: 1, entries: [] });
});

test.each([
  [402, {}, 'ready', []],
  [400, { code: 'not-connected' }, 'ready', []],
  [409, { code: 'PREPARATION_NOT_READY' }, 'unknown', ['a']],
  [500, {}, 'confirming', []],
])('after a confirmation refused with %i %j the entry is %s', async (status, payload, phase, charges) => {
  const { service, runtime } = fakeMannequins();
  service.confirmFailure = new ApiRequestError(status, payload, 'refused');
  await expect(runtime.convert('a')).rejects.toThrow('refused');
  expect(runtime.getSnapshot().statuses).toEqual({ a: phase });
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(service.charges).toEqual(charges);
});

test('a preparation that ends after its window waits for an explicit confirmation', async () => {
  const { service, runtime } = fakeMannequins();
  service.status = 'processing';
  const converting = runtime.convert('a').catch((error) => error.message);
  await vi.advanceTimersByTimeAsync(15 * MINUTE);
  expect(await converting).toBe('处理超时，结果将自动更新');
  service.status = 'ready';
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect([service.charges, runtime.getSnapshot().statuses]).toEqual([[], { a: 'ready' }]);
  await runtime.confirm(runtime.getSnapshot().entries[0]?.clientRequestId ?? '');
  expect(runtime.getSnapshot().notice).toBe('姿势已可使用，本次实扣 0.30 点。');
});

test('the recovery pass stops with the account', async () => {
  const { service, photos, runtime } = fakeMannequins();
  const id = randomUuid();
  photos.set(id, 'a');
  runtime.controller.beginPreparation(id, 'a');
  beginAccountScope({ actor_user_id: 2 });
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(service.charges).toEqual([]);
});

test('a clock that is set back does not reopen the window for a charge without asking', async () => {
  const { service, photos, runtime } = fakeMannequins();
  const id = randomUuid();
  photos.set(id, 'a');
  runtime.controller.beginPreparation(id, 'a');
  vi.setSystemTime(Date.now() - 60 * MINUTE);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect([service.charges, runtime.getSnapshot().statuses]).toEqual([[], { a: 'ready' }]);
});

test('the user can ask about an entry that the timer has paused', async () => {
  const { service, api, runtime } = fakeMannequins();
  service.status = 'processing';
  runtime.convert('a').catch(() => {});
  await vi.advanceTimersByTimeAsync(16 * MINUTE);
  api.findPoseMannequinPreparationByRequest.mockClear();
  await runtime.recover({ isAsked: false });
  expect(api.findPoseMannequinPreparationByRequest).not.toHaveBeenCalled();
  await runtime.recover();
  expect(api.findPoseMannequinPreparationByRequest).toHaveBeenCalledOnce();
});

test('photos chosen during a pass of the timer are uploaded after it', async () => {
  const { service, api, photos, runtime } = fakeMannequins();
  const id = randomUuid();
  photos.set(id, 'a');
  runtime.controller.beginPreparation(id, 'a');
  const answer =
    api.findPoseMannequinPreparationByRequest.getMockImplementation() ?? (() => Promise.reject());
  api.findPoseMannequinPreparationByRequest.mockImplementation(async (requestId) => {
    await wait(2_000);
    return answer(requestId);
  });
  await vi.advanceTimersByTimeAsync(11_000);
  expect(runtime.getSnapshot().processing).toBe(true);
  const uploading = runtime.upload([new File(['b'], 'pose.png', { type: 'image/png' })]);
  await Promise.all([uploading, vi.advanceTimersByTimeAsync(5_000)]);
  expect(service.charges).toEqual(['a', 'b']);
});

test('a photo whose request never arrived can be converted again', async () => {
  const { service, api, runtime } = fakeMannequins();
  const answer = api.preparePoseMannequin;
  api.preparePoseMannequin = () => Promise.reject(new ApiRequestError(503, {}, 'busy'));
  api.findPoseMannequinPreparationByRequest.mockImplementation(async () => null as never);
  await expect(runtime.convert('a')).rejects.toThrow('busy');
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  api.preparePoseMannequin = answer;
  service.confirmFailure = new ApiRequestError(503, {}, 'busy');
  await expect(runtime.convert('a')).rejects.toThrow('busy');
  expect(runtime.getSnapshot().statuses).toEqual({ a: 'confirming' });
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  await runtime.confirm(runtime.getSnapshot().entries[0]?.clientRequestId ?? '');
  expect(service.charges).toEqual(['a']);
});
