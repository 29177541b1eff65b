import { afterEach, expect, test, vi } from 'vitest';
import { Collector } from './Collector';
import { HotCollectorClient } from './HotCollectorClient';
import { readAllSorted } from './readLibrary';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const reply = (status: number, body: unknown) => ({
  ok: status === 200,
  status,
  statusText: '',
  body: JSON.stringify(body),
});

/** A library of `total` products, ranked in their order, and a service that gives one answer to everything. */
async function opened({ total = 3, syncStatus = 'success', cloudReply = reply(200, {}), pullReply = {} }) {
  const library = { total };
  const deletions: string[] = [];
  const matched: object[] = [{ client_batch_id: 'cloud-1' }];
  const batches = [{ id: '1', client_batch_id: 'cloud-1', cloud_sync_status: syncStatus }];
  vi.stubGlobal('orvanta', {
    hotCollectorBridgeStatus: async () => ({ running: true }),
    async apiRequest({ url, method }: { url: string; method: string }) {
      if (method === 'DELETE') deletions.push(`cloud ${url}`);
      return cloudReply;
    },
    async hotCollectorLocalRequest({ method, path }: { method: string; path: string }) {
      if (method === 'DELETE') deletions.push(`local ${path}`);
      if (method !== 'GET') return reply(200, await pullReply);
      if (path.includes('/batches')) return reply(200, batches);
      if (path.includes('/matched-batches')) return reply(200, { batches: matched });
      const query = new URLSearchParams(path.split('?')[1]);
      const [page, limit] = [Number(query.get('page')), Number(query.get('limit'))];
      const all = Array.from({ length: library.total }, (_, index) => ({ id: index + 1, rank: index + 1 }));
      return reply(200, {
        next_id: library.total + 1,
        total: library.total,
        items: all.slice((page - 1) * limit, page * limit),
      });
    },
  });
  const collector = new Collector('token');
  const opening = collector.show();
  if (!(pullReply instanceof Promise)) await opening;
  return { collector, deletions, batches, matched, library };
}

test('the local library shows while the pull is still running', async () => {
  const { collector } = await opened({ pullReply: new Promise(() => {}) });
  await expect.poll(() => collector.getState().products).toHaveLength(3);
  expect(collector.getState()).toMatchObject({
    pull: 'running',
    running: 0,
    status: { text: '正在从云端同步爆款数据到本地；本地爆款库已读取', tone: 'working' },
  });
});

test('the first 2,000 rows are sorted, and later pages show the remaining rows', async () => {
  const { collector } = await opened({ total: 2345 });
  const ranks = () => collector.getState().products.map(({ rank }) => rank);
  await collector.toggleSort('rank');
  expect([ranks()[0], collector.getState().status.text]).toEqual([
    '2000',
    '本地爆款库已读取，已按当前筛选前 2000 条排序',
  ]);
  await collector.loadCollector(48);
  expect([collector.getState().page, ranks()[0], ranks().length]).toEqual([47, '2345', 45]);
});

test('a refused pull stays due and keeps its text in front of the load', async () => {
  const { collector } = await opened({ pullReply: { ok: false, message: '服务维护中' } });
  await collector.pullAndReload();
  expect(collector.getState()).toMatchObject({
    pull: 'due',
    running: 0,
    status: { text: '服务维护中；本地爆款库已读取', tone: 'error' },
  });
});

test.each([
  ['failed', '批次不存在', '当前批次云端无记录，本地已删除；本地爆款库已读取', 2],
  ['success', '批次不存在', '当前批次云端无记录，本地已删除；本地爆款库已读取', 2],
  ['failed', '服务维护中', '服务维护中', 1],
])('deleting a %s batch when the service says %s', async (syncStatus, detail, text, calls) => {
  const { collector, deletions } = await opened({ syncStatus, cloudReply: reply(404, { detail }) });
  collector.changeFilter({ batchId: '1' });
  const deleting = collector.deleteSelectedBatch();
  collector.changeFilter({ batchId: '2' });
  await deleting;
  expect(collector.getState()).toMatchObject({ status: { text }, filter: { batchId: '2' } });
  expect(deletions).toEqual(
    ['cloud /client/hot-products/batches/cloud-1', 'local /client/hot-products/batches/1'].slice(0, calls),
  );
});

test('clearing deletes the listed batches on the service, and spares the library when that fails', async () => {
  const { collector, deletions } = await opened({ cloudReply: reply(500, {}) });
  collector.changeFilter({ timeRange: 'today', keyword: '保温杯' });
  await collector.loadCollector();
  await collector.clearFiltered(collector.getState().total);
  await collector.clearAll();
  expect(deletions).toEqual([
    // Without the range of time: the service dates products by their arrival there.
    expect.stringMatching(/^cloud .*\?keyword=%E4%BF%9D[^&]*&q=[^&]*&batch_id=cloud-1$/),
    'cloud /client/hot-products',
  ]);
});

test('of a batch that is listed in part, clearing deletes the listed products one by one', async () => {
  const products = ['A', 'b'].map((name) => ({ id: name, product_url: `https://shop.example.com/${name}` }));
  const { collector, deletions, matched } = await opened({ cloudReply: reply(200, { products }) });
  matched.splice(0, 1, { client_batch_id: 'cloud-1', product_urls: ['https://shop.example.com/a'] });
  await collector.clearFiltered(3);
  expect(deletions).toEqual(['cloud /client/hot-products/A', expect.stringMatching('^local ')]);
  expect(collector.getState().status.text).toContain('已删除云端 0 个批次、1 条商品');
});

test('an export holds what is listed, whatever was chosen since', async () => {
  const { collector } = await opened({});
  const paths = vi.spyOn(orvanta, 'hotCollectorLocalRequest');
  Object.assign(orvanta, { hotCollectorExportContent: async () => ({ ok: true, path: '爆款.csv' }) });
  collector.changeFilter({ keyword: '保温杯' });
  await collector.exportProducts('csv');
  expect(collector.getState().status.text).toBe('已导出 3 条到 爆款.csv');
  expect(paths.mock.calls.filter(([{ path }]) => path.includes('keyword'))).toEqual([]);
});

test('a filter that was chosen but not queried is shown, and nothing is cleared', async () => {
  const { collector, deletions } = await opened({});
  collector.changeFilter({ keyword: '保温杯' });
  await collector.clearFiltered(collector.getState().total);
  expect(deletions).toEqual([]);
  expect(collector.getState().status.text).toContain('筛选条件已变化，未清空');
  await collector.clearFiltered(collector.getState().total);
  expect(deletions).toEqual(
    ['cloud', 'local'].map((side) => expect.stringMatching(`^${side} .*keyword=%E4`)),
  );
});

test('a list from before midnight is read again, and not cleared by the days that it no longer shows', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 4, 1, 23, 59) });
  const { collector, deletions } = await opened({});
  vi.setSystemTime(new Date(2026, 4, 2, 0, 1));
  await collector.clearFiltered(collector.getState().total);
  expect(deletions).toEqual([]);
  expect(collector.getState().status.text).toContain('日期已变化，未清空');
  await collector.clearFiltered(collector.getState().total);
  expect(deletions).toHaveLength(2);
});

test('products that are captured after the list was read, or during the deletion, are not cleared with it', async () => {
  const { collector, deletions, library } = await opened({ total: 12 });
  library.total = 312;
  await collector.clearFiltered(12);
  expect(deletions).toEqual([]);
  expect(collector.getState()).toMatchObject({
    total: 312,
    status: { text: '商品数量已变化，未清空；请核对更新后的列表再操作；本地爆款库已读取', tone: 'warning' },
  });
  // The user was asked about the list before it was read again.
  await collector.clearFiltered(12);
  expect(deletions).toEqual([]);
  await collector.clearFiltered(312);
  await collector.clearAll();
  expect(deletions).toEqual([
    expect.stringMatching('^cloud .*batch_id=cloud-1$'),
    expect.stringMatching('^local .*before_id=313&'),
    'cloud /client/hot-products',
    'local /client/hot-products?before_id=313',
  ]);
});

test('a page that is shown again has what was captured meanwhile, and still says how the last action ended', async () => {
  const { collector, library } = await opened({ pullReply: { ok: false, message: '服务维护中' } });
  library.total = 5;
  expect(await collector.show()).toBe(true);
  expect(collector.getState()).toMatchObject({
    total: 5,
    status: { text: '服务维护中；本地爆款库已读取', tone: 'error' },
  });
  await collector.clearFiltered(3);
  expect(collector.getState().status.text).toContain('未清空');
  await collector.show();
  expect(collector.getState().status.text).toBe('本地爆款库已读取');
});

test('a deletion that the service refuses with status 200 spares the local library', async () => {
  const { collector, deletions } = await opened({ cloudReply: reply(200, { code: 500, message: '维护中' }) });
  await collector.clearAll();
  expect(deletions).toEqual([expect.stringMatching('^cloud ')]);
  expect(collector.getState().status).toMatchObject({ text: '维护中', tone: 'error' });
});

test('an export holds every remaining row when one is deleted while it reads', async () => {
  const all = Array.from({ length: 250 }, (_, index) => ({ id: index + 1 }));
  let reads = 0;
  vi.stubGlobal('orvanta', {
    async hotCollectorLocalRequest({ path }: { path: string }) {
      const page = Number(new URLSearchParams(path.split('?')[1]).get('page'));
      const items = all.slice((page - 1) * 100, page * 100);
      const answer = reply(200, { total: all.length, items });
      if (++reads === 1) all.shift();
      return answer;
    },
  });
  const client = new HotCollectorClient({ accessToken: 'token', localOnly: true });
  const exported = await readAllSorted(client, { sortBy: 'id', sortOrder: 'asc' });
  expect(exported.map(({ id }) => Number(id))).toEqual(all.map(({ id }) => id));
});
