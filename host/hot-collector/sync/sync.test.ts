/*
 * Runs pushes and pulls end to end against a scripted service and checks the replies, the requests
 * that the service saw and the library left behind. A test sets `cloud.answer`, acts through
 * `bridge` (as the extension) or `local` (as the client's page), then reads `store()`. Much of it
 * concerns when a batch may count as synced, which decides whether a later pull reads its products
 * again.
 */
import { stat, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { hotProductsLocalStorePath } from '../library/hotProductStore';
import { rows, testCollector } from '../testing/testCollector';

// The rows reach the service in parts: 450 are accepted and row 450 is refused. Until a transfer
// carries that row, later successes must not hide the gap.
test('a failed batch stays failed until one transfer covers all its rows', async () => {
  const { cloud, bridge, local, store } = await testCollector();
  const state = async () =>
    (await store()).batches.map((batch) => [batch.cloud_sync_status, batch.cloud_message]);
  const failed = [['failed', '云端同步失败：维护中，本地数据已保留，可手动重试云端同步']];
  // chunk_index counts from 1, so the first 450 rows are accepted and the last one is refused.
  cloud.answer = ({ body }) => (body.chunk_index === 2 ? [503, { message: '维护中' }] : [200, {}]);
  // The row without a link is skipped and is not sent either: 451 rows make chunks of 450 and 1.
  expect(await bridge('batches', { batch_id: 'b 1', products: [...rows(451), {}] })).toMatchObject({
    httpStatus: 200,
    local_inserted_count: 451,
    local_skipped_count: 1,
    cloud_sync_status: 'failed',
  });
  expect(cloud.calls.map(({ body }) => [body.client_batch_id, body.product_count, body.chunk_count])).toEqual(
    [
      ['b 1', 450, 2],
      ['b 1', 1, 2],
    ],
  );
  expect(await state()).toEqual(failed);

  // The service now lists the batch with three rows that are already here. They arrive as
  // duplicates and do not cover the refused row.
  cloud.answer = ({ url }) => [
    200,
    url.pathname.endsWith('batches') ? [{ id: 7, client_batch_id: 'b 1' }] : rows(3),
  ];
  expect(await local('POST', '/cloud-to-local-sync')).toMatchObject({ ok: true, local_duplicate_count: 3 });
  expect(await state()).toEqual(failed);

  // Row 451 is new and is accepted, but row 450 is still missing on the service, so the old
  // failure and its message stay.
  cloud.answer = () => [200, { data: { inserted: 1, batch_id: 'c' } }];
  await bridge('batches', { batch_id: 'b 1', products: rows(1, 451) });
  expect(await state()).toEqual(failed);

  // The retry sends all 452 rows as chunks of 450 and 2. Each answer reports one insert, which
  // adds up to 2, and both name batch 'c', which is listed once.
  expect(await local('POST', '/batches/b%201/cloud-sync')).toMatchObject({
    item_count: 452,
    cloud_inserted_count: 2,
    cloud_batch_ids: ['c'],
  });
  expect(await state()).toEqual([['success', '云端同步成功']]);
  // With no gap left, one more accepted row keeps the batch at success.
  await bridge('batches', { batch_id: 'b 1', products: rows(1, 452) });
  expect(await state()).toEqual([['success', '云端同步成功']]);
});

test('a batch that the service refuses with status 200 is not marked as synced', async () => {
  const { cloud, bridge, store } = await testCollector();
  cloud.answer = () => [200, { code: 500, message: '维护中' }];
  await bridge('batches', { batch_id: 'b', products: rows(3) });
  expect((await store()).batches).toMatchObject([{ cloud_sync_status: 'failed' }]);
});

// Three overlapping captures add to the same batch. None may overwrite the rows or the status of
// another, so 3 + 3 + 3 rows must end as 9.
test('a batch is synced once the service has accepted each of its captures', async () => {
  const { bridge, store } = await testCollector();
  const post = (from: number) => bridge('batches', { batch_id: 'b', products: rows(3, from) });
  await Promise.all([post(0), post(3), post(6)]);
  expect((await store()).batches).toMatchObject([{ item_count: 9, cloud_sync_status: 'success' }]);
});

test('a stored batch that names no missing products lacks all of them until it is synced', async () => {
  const { host, cloud, bridge, store } = await testCollector();
  cloud.answer = () => [503, {}];
  await bridge('batches', { batch_id: 'b', products: rows(3) });
  // Takes cloud_missing_ids out of the stored file. The three refused rows must then still count
  // as missing, so accepting the fourth is not enough for success.
  const { batches, ...others } = await store();
  const plain = batches.map(({ cloud_missing_ids: _, ...batch }) => batch);
  await writeFile(hotProductsLocalStorePath(host), JSON.stringify({ ...others, batches: plain }));
  cloud.answer = () => [200, {}];
  await bridge('batches', { batch_id: 'b', products: rows(1, 3) });
  expect((await store()).batches).toMatchObject([{ item_count: 4, cloud_sync_status: 'failed' }]);
});

test('an account switch during a push sends nothing with the next login', async () => {
  const { cloud, bridge, signIn, store } = await testCollector();
  // The login changes while the first chunk is being answered. 1000 rows need three chunks, but
  // the other two must not go out under either login.
  cloud.answer = async () => {
    await signIn('second');
    return [200, {}];
  };
  expect(await bridge('batches', { products: rows(1000) })).toMatchObject({
    httpStatus: 409,
    detail: 'session_changed',
  });
  expect(cloud.calls.map(({ authorization }) => authorization)).toEqual(['Bearer first']);
  // The rows were stored before the push, so they survive the switch and the batch waits as
  // 'pending'.
  expect((await store()).batches).toMatchObject([{ item_count: 1000, cloud_sync_status: 'pending' }]);
});

test('a pull pages through the products, passes its filters on and adds nothing twice', async () => {
  const { host, cloud, local, store } = await testCollector();
  cloud.answer = ({ url }) => {
    if (url.pathname.endsWith('batches'))
      return [200, { batches: [{ id: 7, clientBatchId: 'b', 榜单: '热销' }] }];
    // A full first page of 200 forces a second request. Its one item has '-' as product_url, so
    // the link has to come from `url`.
    const items =
      url.searchParams.get('page') === '1' ? rows(200) : [{ product_url: '-', url: 'https://a.example' }];
    return [200, { data: { items, total: 201 } }];
  };
  const pull = () => local('POST', '/cloud-to-local-sync', { query: { timeRange: '7d', keyword: 'cup' } });
  expect(await pull()).toMatchObject({ local_inserted_count: 201, message: '已从云端同步 201 条商品到本地' });
  // The last request shows the paging, the filters under the service's names, the keyword sent
  // twice and the service's own batch id.
  expect(cloud.calls.at(-1)?.url.search).toBe('?page=2&limit=200&time_range=7d&keyword=cup&q=cup&batch_id=7');
  const path = hotProductsLocalStorePath(host);
  const { ino } = await stat(path);
  expect(await pull()).toMatchObject({ local_inserted_count: 0, local_duplicate_count: 201 });
  // The same inode number shows that the file was not replaced: a pull that finds nothing new
  // writes nothing.
  expect((await stat(path)).ino).toBe(ino);

  // The service still lists the deleted product, yet the next pull must not bring it back: 201
  // less one stays 200.
  await local('DELETE', '/1');
  expect(await pull()).toMatchObject({ local_inserted_count: 0 });
  expect((await store()).products).toHaveLength(200);
  expect((await store()).batches).toMatchObject([
    { client_batch_id: 'b', rank_type: '热销', cloud_sync_status: 'success' },
  ]);
});

test('a pull reads only the batches of which the service may have new products', async () => {
  const { cloud, bridge, local } = await testCollector();
  /** The product lists read, and the rows inserted and already known. */
  async function pull(products: number, product_count?: number) {
    cloud.answer = ({ url }) => [
      200,
      url.pathname.endsWith('batches') ? [{ id: 7, client_batch_id: 'b', product_count }] : rows(products),
    ];
    const before = cloud.calls.length;
    const reply = await local('POST', '/cloud-to-local-sync');
    // One call is the batch list itself, so the rest are product lists.
    return [cloud.calls.length - before - 1, reply.local_inserted_count, reply.local_duplicate_count];
  }
  expect(await pull(3, 3)).toEqual([1, 3, 0]);
  expect(await pull(3, 3)).toEqual([0, 0, 3]);
  // Two products and one deleted key still account for the service's 3, so the list is not read. A
  // count of 4 exceeds them, and the list is read for the one new row.
  await local('DELETE', '/1');
  expect(await pull(3, 3)).toEqual([0, 0, 3]);
  expect(await pull(4, 4)).toEqual([1, 1, 3]);
  // Without a count from the service, the list has to be read.
  expect(await pull(4)).toEqual([1, 0, 4]);

  // The refused push leaves the batch failed. Its list is then read although a count of 4 alone
  // would not call for it.
  cloud.answer = () => [503, {}];
  await bridge('batches', { batch_id: 'b', products: rows(1, 9) });
  expect(await pull(4, 4)).toEqual([1, 0, 4]);
});

test('a refusal with status 200 fails a direct push, and is no empty library', async () => {
  const { cloud, bridge, local } = await testCollector();
  cloud.answer = () => [200, { success: false, message: '维护中' }];
  expect(await bridge('cloud-sync', { products: rows(1) })).toMatchObject({ httpStatus: 502 });
  expect(await local('POST', '/cloud-to-local-sync')).toMatchObject({
    ok: false,
    message: '云端数据同步到本地失败：维护中',
  });
});

test('a refused batch list is a result, and a refused product list is an error', async () => {
  const { cloud, local } = await testCollector();
  // The page's HTML must not reach the user, so the message falls back to the interface name and
  // the HTTP status.
  cloud.answer = () => [502, '<html><title>502 Bad Gateway</title></html>'];
  expect(await local('POST', '/cloud-to-local-sync')).toMatchObject({
    httpStatus: 200,
    ok: false,
    message: '云端数据同步到本地失败：云端批次接口返回 HTTP 502',
  });
  cloud.answer = ({ url }) => (url.pathname.endsWith('batches') ? [200, [{ id: 1 }]] : [502, {}]);
  expect(await local('POST', '/cloud-to-local-sync')).toEqual({
    httpStatus: 500,
    detail: '云端商品接口返回 HTTP 502',
  });
});

test('the direct push answers with the status of the service', async () => {
  const { cloud, bridge, store } = await testCollector();
  expect(await bridge('cloud-sync', { products: [{}] })).toMatchObject({
    httpStatus: 400,
    detail: 'no_linked_products',
  });
  // The service's 401 passes through to the extension, and the batch is left 'pending' rather than
  // 'failed'.
  cloud.answer = () => [401, { detail: '登录状态已失效' }];
  expect(await bridge('cloud-sync', { products: rows(1) })).toMatchObject({
    httpStatus: 401,
    message: '云端同步失败：登录状态已失效',
  });
  // One batch is stored, so the request without linked products left none behind. Its id is the
  // one that the service was sent.
  expect((await store()).batches).toMatchObject([
    { client_batch_id: cloud.calls[0]?.body.batch_id, cloud_sync_status: 'pending' },
  ]);
});
