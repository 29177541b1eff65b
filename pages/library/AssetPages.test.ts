import { afterEach, expect, test, vi } from 'vitest';
import type { LocalAssetFilter } from '../../contracts/bridge/assetChannels';
import { AssetPages } from './AssetPages';

afterEach(() => vi.unstubAllGlobals());

function hostWith(ids: string[]) {
  const listLocalAssets = vi.fn(async ({ search = '', offset = 0, limit = 0 }: LocalAssetFilter) => {
    const found = ids.filter((id) => id.includes(search));
    return {
      ok: true,
      items: found.slice(offset, offset + limit).map((id) => ({ id })),
      total: found.length,
      root: '',
    };
  });
  vi.stubGlobal('orvanta', { listLocalAssets });
  return listLocalAssets;
}

const numbered = (count: number) => Array.from({ length: count }, (_, n) => `a${n}`);

test('grows by one page a request, lists nothing twice and reloads as far as it had come', async () => {
  const ids = numbered(300);
  const list = hostWith(ids);
  const pages = new AssetPages();
  await pages.show({});
  ids.unshift('new');
  pages.loadMore();
  pages.loadMore();
  await expect.poll(() => pages.getState().items).toHaveLength(239);
  expect(list).toHaveBeenCalledTimes(2);
  await pages.reload();
  const { items } = pages.getState();
  expect(items.map(({ id }) => id)).toEqual(ids.slice(0, 240));
  await pages.reload();
  expect(pages.getState().items).toBe(items);
});

test('a page of the filter before is dropped, and a failure keeps what was listed', async () => {
  const list = hostWith(numbered(300));
  const pages = new AssetPages();
  await pages.show({});
  pages.loadMore();
  await pages.show({ search: 'a299' });
  list.mockRejectedValueOnce(new Error());
  await pages.reload();
  expect(pages.getState()).toMatchObject({
    items: [{ id: 'a299' }],
    hasMore: false,
    error: expect.stringContaining('失败'),
  });
});
