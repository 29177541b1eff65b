/*
 * Exercises the library through real files: saves go directly to `saveLocalHotProductBatch`, while
 * lists and deletions go through the local routes. Each test gets its own collector and folder.
 * Some tests write the library file by hand to control ids and dates, others build it by saving,
 * so that serial numbers start at 1. Together they pin down duplicates, date ranges, serial
 * numbers and what happens when the login changes midway.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { captureHotCollectorSession, setHotCollectorLogin } from '../collectorSession';
import { rows, testCollector } from '../testing/testCollector';
import { changeHotProductStore, hotProductsLocalStorePath, upTo } from './hotProductStore';
import { saveLocalHotProductBatch } from './saveLocalHotProductBatch';

async function library() {
  const collector = await testCollector();
  // The session is captured at the moment of the call, so a login change after it makes that save
  // stale.
  const save = (request: Record<string, unknown>) =>
    saveLocalHotProductBatch(request, captureHotCollectorSession(collector.host));
  return { ...collector, save, path: hotProductsLocalStorePath(collector.host) };
}

test('a save reads loosely named rows, drops duplicates and writes indented JSON', async () => {
  const { save, store, path } = await library();
  const request = {
    client_batch_id: 'b',
    rank_type: '热销榜',
    filter_snapshot: { page: { ' Cookie ': 'x', sort: 'gmv' } },
    items: [
      {
        商品链接: 'https://shop.example.com/A',
        商品标题: ' 保温\n杯 ',
        排名: 0,
        首次上榜: '是',
        类目: '杯壶',
      },
      { url: 'https://shop.example.com/a' },
      { product_url: 'ftp://shop.example.com/b', url: 'https://shop.example.com/b' },
      { product_url: { toString: 1 } },
    ],
  };
  // The addresses ending in `/A` and `/a` count as one product, which gives one inserted row and
  // one duplicate. The `ftp` row is skipped although its `url` is usable, because `product_url`
  // takes precedence. The row with an object as its address is skipped, too.
  expect(await save(request)).toMatchObject({ inserted: 1, duplicates: 1, skipped: 2 });
  // This save finds the first batch by its client id and adds 201 rows to the one there, making
  // 202. The duplicate count of 1 is carried over from the first save.
  expect(await save({ batch_id: 'b', products: rows(201) })).toMatchObject({
    batch: { id: '1', item_count: 202, duplicate_count: 1, rank_type: '热销榜', category: '杯壶' },
  });
  const { products } = await store();
  // New rows come first. These name neither ranking nor category and take both from the batch,
  // whose category came from the first save's row.
  expect(products[0]).toMatchObject({ rank_type: '热销榜', category: '杯壶' });
  expect(products.at(-1)).toMatchObject({
    id: '1',
    title: '保温 杯',
    rank: '0',
    first_on_list: true,
    rank_type: '热销榜',
  });
  expect(products.at(-1)?.filter_snapshot).toEqual({ page: { sort: 'gmv' } });
  // The store is written in pieces, which must add up to exactly what `JSON.stringify` gives with
  // an indent of 2.
  expect(await readFile(path, 'utf8')).toBe(JSON.stringify(await store(), null, 2));
});

test('overlapping saves lose nothing, and one that outlives its login writes nothing', async () => {
  const { save, store, signIn, host } = await library();
  // The eight saves start together. The queue makes each one read what its predecessor wrote;
  // otherwise they would overwrite each other and reuse serial numbers.
  await Promise.all(rows(8).map((row) => save({ products: [row] })));
  const stale = save({ products: rows(1) });
  await signIn('first');
  await expect(stale).rejects.toThrow('采集账号或扩展配对已变更');
  // Here the login changes inside the change itself, after the first check has passed. The check
  // handed to `replaceFile` must stop the write, or the emptied product list would be stored.
  const late = changeHotProductStore(captureHotCollectorSession(host), (draft) => {
    draft.products = [];
    setHotCollectorLogin(host, 'other');
  });
  await expect(late).rejects.toThrow('采集账号或扩展配对已变更');
  expect(new Set((await store()).products.map(({ id }) => id)).size).toBe(8);
});

test('a damaged library is copied aside, and an unreadable one fails the change', async () => {
  const { save, host, path, local } = await library();
  await writeFile(path, '{"products": [');
  // Reading treats a damaged file as empty and leaves it in place. The next change is what copies
  // it aside before writing a new one.
  expect(await local('GET', '')).toMatchObject({ httpStatus: 200, total: 0 });
  await save({ products: rows(1) });
  const copy = (await readdir(host.userData)).find((name) => name.includes('damaged')) ?? '';
  expect(await readFile(join(host.userData, copy), 'utf8')).toBe('{"products": [');

  const other = await library();
  // A folder at the library's path makes reading fail with `EISDIR`. A change must pass that on,
  // since taking the library for empty could replace data that is merely unreadable.
  await mkdir(other.path);
  await expect(other.save({ products: rows(1) })).rejects.toMatchObject({ code: 'EISDIR', syscall: 'read' });
});

/**
 * Counting from local noon leaves enough room on both sides that a clock change of an hour can't
 * move a result into a neighbouring day.
 */
const daysAgo = (days: number) =>
  new Date(new Date().setHours(12, 0, 0, 0) - days * 86_400_000).toISOString();
/**
 * Product `e` lies in the last second of a local day, which tests that an end date includes its
 * whole day. Batch `y` has three products but a stored count of 2, and batch `empty` has none.
 */
const stored = {
  batches: [
    { id: '1', batch_id: 'x', client_batch_id: 'cx', created_at: daysAgo(0), item_count: 2 },
    { id: '2', batch_id: 'y', created_at: daysAgo(1), item_count: 2 },
    { id: '3', batch_id: 'empty', created_at: daysAgo(1), item_count: 0 },
  ],
  products: [
    {
      id: 'a',
      batch_id: 'x',
      created_at: daysAgo(0),
      category_path: '家居/杯壶',
      title: '保温杯',
      first_on_list: true,
    },
    {
      id: 'b',
      batch_id: 'x',
      created_at: daysAgo(0),
      category: '女装',
      shop_name: '青禾店',
      rank_type: '新品',
    },
    { id: 'c', batch_id: 'y', created_at: daysAgo(1), category: '童装' },
    { id: 'd', batch_id: 'y', created_at: daysAgo(10) },
    { id: 'e', batch_id: 'y', created_at: new Date(2020, 0, 2, 23, 59, 59).toISOString() },
  ],
};

// Without a range, the products from 10 days ago and from 2020 are left out. In the 30-day query
// four products match, so page 2 with a limit of 3 holds just `d`. Explicit dates override
// `time_range`, `category` and `categories` add up, and a missing `first_on_list` counts as false.
// A limit and page of 0 act as 1.
test.each([
  ['', 'abc'],
  ['time_range=yesterday', 'c'],
  ['time_range=30d&limit=3&page=2', 'd'],
  ['time_range=today&start_date=2020-01-02&end_date=2020-01-02', 'e'],
  ['batch_id=cx', 'ab'],
  ['batch_id=unknown', ''],
  ['category=杯壶&categories=男装,童装', 'ac'],
  ['first_on_list=0', 'bc'],
  ['q=保温', 'a'],
  ['shop_keyword=青禾&rank_type=新品', 'b'],
  ['limit=0&page=0', 'a'],
])('the query "%s" lists "%s"', async (query, ids) => {
  const { path, local } = await library();
  await writeFile(path, JSON.stringify(stored));
  const { items } = await local('GET', `?${query}`);
  expect(items.map(({ id }: { id: string }) => id).join('')).toBe(ids);
});

test('deletions keep the batches and the cached lists in step', async () => {
  const { path, local, store } = await library();
  await writeFile(path, JSON.stringify(stored));
  const counts = async () => (await store()).batches.map((batch) => `${batch.batch_id}:${batch.item_count}`);
  expect(await local('GET', '')).toMatchObject({ total: 3 });
  expect(await local('DELETE', '/a')).toMatchObject({ deleted: true });
  // The list was already read once, so a total of 2 shows that the change replaced the cached
  // store.
  expect(await local('GET', '')).toMatchObject({ total: 2 });
  expect(await counts()).toEqual(['x:1', 'y:2', 'empty:0']);
  // Removes `b` and `c`. Batch `x` loses its last product and disappears, `y` is recounted to 2
  // from `d` and `e`, and `empty` stays because the deletion didn't touch it.
  expect(await local('DELETE', '?time_range=7d')).toMatchObject({ deleted: 2 });
  expect(await counts()).toEqual(['y:2', 'empty:0']);
  expect(await local('DELETE', '/batches/x')).toEqual({ httpStatus: 404, detail: '采集批次不存在。' });
  expect(await local('DELETE', '/batches/%E0')).toMatchObject({ httpStatus: 500 });
  // Unlike a list, a deletion without a range covers every date, and it removes batches that were
  // empty before.
  expect(await local('DELETE', '')).toMatchObject({ deleted: 2 });
  expect(await counts()).toEqual([]);
});

test.each([
  ['?time_range=7d&before_id=', ['later:1', 'sooner:1']],
  ['?before_id=', ['later:1', 'sooner:1']],
  ['', []],
])('clearing by "%s" spares what came after the user was asked', async (query, left) => {
  const { save, local, store } = await library();
  await save({ client_batch_id: 'gone', products: rows(2) });
  await save({ client_batch_id: 'sooner', products: rows(2) });
  // Four products are stored by now, so the next serial number is 5. The two rows saved afterwards
  // get 5 and 6 and survive a deletion with `before_id=5`, although one of them joins an older
  // batch.
  const { next_id } = await local('GET', '');
  await save({ client_batch_id: 'sooner', products: rows(1, 2) });
  await save({ client_batch_id: 'later', products: rows(1) });
  // The empty query stays empty here and gets no `before_id`, so that case clears everything.
  await local('DELETE', query && query + next_id);
  const { batches, products } = await store();
  expect(batches.map((batch) => `${batch.client_batch_id}:${batch.item_count}`)).toEqual(left);
  expect(products).toHaveLength(left.length);
});

test('the batches of the listed products name these products if they have others, too', async () => {
  const { path, save, local } = await library();
  const of = async (query: string) => (await local('GET', `/matched-batches?${query}`)).batches;
  await writeFile(path, JSON.stringify(stored));
  // Both products of `x` are from today, so naming the batch is enough. Yesterday covers one of
  // the three in `y`, so its addresses are listed as well.
  expect(await of('time_range=today')).toEqual([{ client_batch_id: 'cx' }]);
  expect(await of('time_range=yesterday')).toMatchObject([
    { client_batch_id: 'y', product_urls: expect.any(Array) },
  ]);
  expect(await of('time_range=yesterday&category=童装')).toEqual([{ client_batch_id: 'y' }]);

  // An empty object is a valid library whose serial numbers start at 1, which the deletions of
  // `/1` and `/3` below rely on.
  await writeFile(path, '{}');
  await save({ client_batch_id: 'b', products: rows(2) });
  const { next_id } = await local('GET', '');
  await save({ client_batch_id: 'b', products: rows(1, 2) });
  const [first, second] = rows(2).map(({ product_url }) => product_url);
  expect(await of(`before_id=${next_id}`)).toEqual([{ client_batch_id: 'b', product_urls: [first, second] }]);
  await local('DELETE', '/1');
  await local('DELETE', '/3');
  // The query now matches everything still stored in the batch, yet the address is named, because
  // two of its rows were deleted here.
  expect(await of('')).toEqual([{ client_batch_id: 'b', product_urls: [second] }]);
});

test("a deletion by serial number spares a newer batch whose client's id is that number", async () => {
  const { save, local, store } = await library();
  await save({ client_batch_id: 'older', products: rows(1) });
  // This batch has serial number 2 but the client id `1`, which is also the serial number of the
  // older batch.
  await save({ client_batch_id: '1', products: rows(2) });
  await local('DELETE', '/batches/1');
  expect((await store()).batches).toMatchObject([{ id: '2', item_count: 2 }]);
});

test('a library that could not be read back is not written', () => {
  // The limit is inclusive: four characters pass a limit of 4. With a limit of 3, the first piece
  // brings the count to 2 and the second to 4, which throws.
  expect([...upTo(4, ['ab', 'cd'])]).toEqual(['ab', 'cd']);
  expect(() => [...upTo(3, ['ab', 'cd'])]).toThrow('本机爆款库已满');
});
