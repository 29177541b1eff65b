import { expect, it, vi } from 'vitest';
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import type { LocalAssetItem } from '../../library/localAssets';
import { assetDetails } from './assetDetails';
import { createHistoryBatch } from './createHistoryBatch';
import { groupByDay, sortHistory } from './historyDays';

const asset = (id: string, createdAt?: string, kind = 'image') => ({ id, createdAt, kind }) as LocalAssetItem;
const ids = (assets: readonly LocalAssetItem[]) => assets.map(({ id }) => id).join('');
const assets = [
  asset('x'),
  asset('b', '2026-03-02T01:00:00Z'),
  asset('a', '2026-03-01T16:00:00Z'),
  asset('c', '2026-03-01T15:59:59Z'),
  asset('a', '2020-01-01T00:00:00Z'),
  asset('v', '2026-03-02T01:00:00Z', 'video'),
];

it('sorts each asset once, undated ones last, and groups by the day in China', () => {
  expect(ids(sortHistory(assets, 'image', 'oldest'))).toBe('cabx');
  const days = (count: number) =>
    groupByDay(sortHistory(assets, 'image', 'newest'), count).map(
      (day) => `${day.day} ${ids(day.visible)}/${ids(day.assets)}`,
    );
  expect(days(1)).toEqual(['2026-03-02 b/ba']);
  expect(days(48)).toEqual(['2026-03-02 ba/ba', '2026-03-01 c/c', '未知日期 x/x']);
});

function openBatch() {
  const panel = { open: true };
  const actions = {
    onUseAsset: vi.fn(async (_: LocalAssetItem) => {}),
    onDownloadAssets: vi.fn(async () => ({ canceled: false, failedAssetIds: ['b'], message: '磁盘已满' })),
  };
  const batch = createHistoryBatch(actions, () => panel.open);
  const chosen = [asset('a'), asset('b'), asset('c')];
  batch.toggle(chosen);
  return { panel, actions, batch, chosen };
}

it.each([
  ['use', '1 项添加失败：素材节点未能创建'],
  ['download', '1 项下载失败：磁盘已满'],
] as const)(
  'after a partly failed %s, only the failure stays selected for a retry',
  async (action, message) => {
    const { actions, batch, chosen } = openBatch();
    actions.onUseAsset.mockResolvedValueOnce().mockRejectedValueOnce(new UserRefusal('素材节点未能创建'));
    await batch.run(action, chosen);
    expect(batch.getState()).toEqual({
      batchMode: true,
      running: null,
      selectedIds: new Set(['b']),
      failed: { action, assets: [chosen[1]] },
      message,
    });
  },
);

it('closing the panel stops a batch after the current asset', async () => {
  const { panel, actions, batch, chosen } = openBatch();
  const running = batch.run('use', chosen);
  panel.open = false;
  await running;
  expect(actions.onUseAsset).toHaveBeenCalledOnce();
});

it.each([
  [{ size: 1536, createdAt: '2026-03-05T12:00:00' }, '3/5 · 2KB'],
  [{ size: 1_572_864, createdAt: 'soon' }, '1.5MB'],
  [{ size: 0 }, ''],
])('describes %j', (item, text) => expect(assetDetails(item)).toBe(text));
