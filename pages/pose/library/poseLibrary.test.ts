import { afterEach, expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import {
  MANNEQUIN_VERSION_OPAQUE,
  MANNEQUIN_VERSION_TRANSPARENT,
  type PoseAsset,
} from '../../../contracts/pose/poseAssets';
import { importMyPoseFile, PoseEntryUnavailableError } from './importPoseFile';
import { listAllMyPoses, listMyMannequinPoses } from './poseLibrary';

afterEach(() => vi.unstubAllGlobals());

const always = () => true;
const asset = (
  id: string,
  conditionVersion: PoseAsset['conditionVersion'] = MANNEQUIN_VERSION_OPAQUE,
): PoseAsset => ({
  status: 'ready',
  referenceAssetId: id,
  conditionReceiptId: `pm_${id}`,
  mannequinAssetId: 'm',
  mannequinPreviewUrl: 'https://a.test/m.png',
  conditionKind: 'mannequin',
  conditionVersion,
});
const listing = (...items: PoseAsset[]) => ({ listPoseAssets: vi.fn(async () => ({ items })) });

test.each([
  [() => ({ items: [], nextCursor: 'same' }), '我的姿势分页异常'],
  [() => ({ items: Array(21).fill({}) }), '我的姿势列表无效'],
  [(cursor: string) => ({ items: [], nextCursor: `${cursor}1` }), '我的姿势数量过多'],
])('a listing that cannot end is stopped: %#', async (page, message) => {
  await expect(listAllMyPoses(async (cursor) => page(cursor), always)).rejects.toThrow(message);
});

test('the transparent mannequin of a photo takes the place of its opaque one', async () => {
  const api = listing(
    asset('a'),
    asset('b'),
    asset('a', MANNEQUIN_VERSION_TRANSPARENT),
    asset('a'),
    asset('../c'),
  );
  expect(
    (await listMyMannequinPoses(api, always)).map((pose) => [pose.assetId, pose.conditionVersion]),
  ).toEqual([
    ['a', MANNEQUIN_VERSION_TRANSPARENT],
    ['b', MANNEQUIN_VERSION_OPAQUE],
  ]);
});

test('imports share one listing, and check the picture against its version', async () => {
  const rgbPng = Uint8Array.from([137, 80, 78, 71, 13, 10, 26, 10, ...Array(17).fill(0), 2]);
  vi.stubGlobal('orvanta', { poseDownloadMannequin: async () => rgbPng });
  const api = listing(asset('a'), asset('b', MANNEQUIN_VERSION_TRANSPARENT));
  const cache = {};
  expect(await importMyPoseFile(api, 'a', always, cache)).toMatchObject({ name: 'a.png', size: 26 });
  await expect(importMyPoseFile(api, 'b', always, cache)).rejects.toThrow('姿势人偶图片格式无效');
  await expect(importMyPoseFile(api, 'gone', always, cache)).rejects.toThrow(PoseEntryUnavailableError);
  expect(api.listPoseAssets).toHaveBeenCalledOnce();
});

test.each([
  [503, '暂时无法读取姿势库'],
  [403, 'refused'],
])('an import whose listing is answered with %i fails with %s', async (status, message) => {
  const api = { listPoseAssets: () => Promise.reject(new ApiRequestError(status, {}, 'refused')) };
  await expect(importMyPoseFile(api, 'a', always)).rejects.toThrow(message);
});
