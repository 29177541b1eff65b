/*
 * Takes captured products from a browser extension through the client's bridge to the disk, the
 * service and the page. `send` posts as the extension, `shows` waits for a text on the page, and
 * `stored` reads the library file, so each step can be compared in several places. The first test
 * is one long sequence in which every count depends on the steps before it, and it ends with an
 * empty library and no pairing. The second therefore pairs again before it kills the client during
 * a write.
 */
import './ownDisplay';
import { readdirSync, readFileSync, watch } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { HotProductStore } from '../../host/hot-collector/library/hotProductStore';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { launchExtension } from './launchExtension';
import { signIn, signInAgain } from './signIn';

let client: TestClient;
let extension: Awaited<ReturnType<typeof launchExtension>>;
const { button, inPage, openPage, order, requests, axeViolations, unreachableControls, screenshots } = drive(
  () => client,
);

beforeAll(async () => {
  client = await launchClient({ environment: { ORVX_DEV_BRIDGE_PORT: '0' } });
  extension = await launchExtension(client.root);
  await signIn(client);
});
afterAll(async () => {
  // The extension is closed first. The optional calls let the cleanup run when a launch in
  // `beforeAll` has failed.
  await extension?.close();
  await client?.close();
});

const BATCHES = '/client/hot-products/batches';
const stored = (): HotProductStore =>
  JSON.parse(readFileSync(join(client.userData, 'hot_products_local_v1.json'), 'utf8'));
const shows = (text: string | RegExp) => inPage().getByText(text).first().waitFor();
const firstRow = () => inPage('tbody tr').first();
/**
 * The address is asked of the running client for each send, so it is also right after
 * `client.start()`.
 */
const bridgeUrl = async (route: string) =>
  `${(await client.page.evaluate(() => orvanta.hotCollectorBridgeStatus())).address}/hot-collector/bridge/${route}`;
const send = async (route: string, body?: unknown) => extension.send(await bridgeUrl(route), body);

/**
 * Row `index` has rank and turnover `index + 1`, and each tenth row, from the first on, is 户外.
 * With 1,000 rows that gives 100 in this category, ranked 1, 11, 21 up to 991.
 */
const capture = (id: string, count: number) => ({
  client_batch_id: id,
  rank_type: '搜索榜',
  products: Array.from({ length: count }, (_, index) => ({
    rank: index + 1,
    title: `保温杯 ${index + 1}`,
    product_url: `https://shop.example.com/${id}/${index}`,
    category: index % 10 === 0 ? '户外' : '厨具',
    gmv_range: `${index + 1}万-${index + 2}万`,
  })),
});

async function moreAction(label: string): Promise<void> {
  await button('更多操作').click();
  await client.page.getByRole('menuitem', { name: label }).click();
}

test('a capture goes from the extension to the disk, the service, the page and an export', async () => {
  await openPage('爆款采集');
  await shows('从云端同步完成：新增 12 条，重复 0 条，跳过 0 条；本地爆款库已读取');
  await shows('浏览器插件连接：正常');
  await screenshots('collector');
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);
  await firstRow().getByRole('button', { name: '查看' }).click();
  await expect
    .poll(() => inPage('[role=dialog] img').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBeGreaterThan(0);
  await screenshots('collector-drawer');
  expect(await axeViolations()).toEqual([]);
  await client.page.keyboard.press('Escape');

  expect(await send('health')).toMatchObject({ status: 200 });
  // Sent before pairing, so it must not get through; the total of 1012 further down would give it
  // away.
  expect(await send('batches', capture('unpaired', 1))).toMatchObject({ status: 0 });
  // The answer has to be set before the request that raises the question.
  client.user.willChoose('信任并配对');
  expect(await send('status')).toMatchObject({ body: { status: 'enabled' } });
  const webPage = `${client.service.controlOrigin}/log?after=999999`;
  // Pairing holds for the extension alone: the same route called from an ordinary web page must
  // still fail.
  expect(await extension.sendFromPage(webPage, await bridgeUrl('batches'), capture('web', 1))).toMatchObject({
    status: 0,
  });

  // `skip: 1` lets the first push pass and fails the second, so that the service ends up with part
  // of the batch.
  await order('httpStatus', { value: 503, match: { path: BATCHES }, skip: 1 });
  expect(await send('batches', capture('cups', 1000))).toMatchObject({
    body: { cloud_sync_status: 'failed' },
  });
  // The 12 from the first sync and all 1,000 of the capture: the disk has the whole batch although
  // the upload failed.
  expect(stored().products).toHaveLength(1012);
  await button('从云端同步').click();
  // The 12 products from before and 450 of the first push, all of them already on the disk.
  await shows('新增 0 条，重复 462 条');
  await shows('云端同步：1 个待处理');
  await inPage().getByLabel('批次').selectOption({ index: 1 });
  await shows(/当前批次云端同步：失败，云端同步失败：服务维护中/);
  await screenshots('collector-failed');
  await moreAction('重试云端同步');
  await shows('当前批次云端同步：成功');
  await shows('共 1000 条，当前第 1 / 20 页');
  // The retry sends the whole batch again. The 450 that had arrived count as duplicates and the
  // other 550 are new, so nothing is stored twice.
  expect(stored().batches[0]).toMatchObject({ cloud_inserted_count: 550, cloud_duplicate_count: 450 });
  const pushes = (await requests(BATCHES)).filter(({ method }) => method === 'POST');
  // The push that passed, the one that failed, and three for the retry.
  expect(pushes.map(({ status }) => status)).toEqual([200, 503, 200, 200, 200]);

  await button(/全部类目/).click();
  await client.page.getByLabel('户外').check();
  await screenshots('collector-categories');
  await button('完成').click();
  await button('成交金额').click();
  await shows('共 100 条，当前第 1 / 2 页');
  // Highest turnover first. A page has 50 rows and the ranks fall by 10, so the second page starts
  // at 991 - 500 = 491. Compared as text, 91 would come before 901 and shift that row.
  await firstRow().getByText('保温杯 991').waitFor();
  await button('下一页').click();
  await firstRow().getByText('保温杯 491').waitFor();

  const csv = join(client.home, 'Downloads/爆款.csv');
  client.user.willChoose(csv);
  await button('CSV').click();
  await shows(`已导出 100 条到 ${csv}`);
  // The row after the header. 万 is 10,000, so 991万-992万 is written out as 9910000-9920000.
  expect(readFileSync(csv, 'utf8').split('\r\n')[1]).toMatch(
    /"991","保温杯 991".*"9910000-9920000".*"户外","搜索榜"/,
  );

  await moreAction('删除当前批次');
  await button('确认删除').click();
  await shows('当前批次已从云端和本地删除');
  await button(/已选 1 个类目/).click();
  await button('清空').click();
  await button('完成').click();
  await button('从云端同步').click();
  // Syncing again after the deletion brings back nothing of the batch, so it is gone from the
  // service as well.
  await shows('新增 0 条，重复 12 条');
  expect(stored().products).toHaveLength(12);

  client.user.willChoose('撤销全部配对');
  await client.page.keyboard.press('Control+Shift+P');
  await expect
    .poll(() => readFileSync(join(client.userData, 'hot_collector_paired_extensions_v1.json'), 'utf8'))
    .toBe('[]');
  // The same extension is shut out once its pairing is revoked, and the library keeps its 12
  // products.
  expect(await send('batches', capture('revoked', 1))).toMatchObject({ status: 0 });
  expect(stored().products).toHaveLength(12);

  // Clearing reaches the service; deleting a row does not.
  await firstRow().getByRole('button', { name: '删除' }).click();
  await button('确认删除').click();
  await shows('共 11 条 · 可排序');
  await inPage().getByLabel('榜单').selectOption('新品飙升榜');
  await inPage().getByLabel('时间范围').selectOption('30d');
  await moreAction('清空筛选结果');
  await button('确认清空').click();
  // The first confirmation comes right after the filters were changed and must delete nothing; the
  // 11 products are still on the disk. The second try, with the filters unchanged, goes through.
  await shows('筛选条件已变化，未清空');
  await shows('共 6 条 · 可排序');
  expect(stored().products).toHaveLength(11);
  await moreAction('清空筛选结果');
  await button('确认清空').click();
  await shows('已删除云端 1 个批次、6 条商品；暂无本地爆款商品数据');
  // 11 less the 6 that matched the filters.
  expect(stored().products).toHaveLength(5);
  await inPage().getByLabel('时间范围').selectOption('custom');
  await screenshots('collector-empty');
  await moreAction('清空全部');
  await button('确认清空').click();
  // The service reports 6 products where the disk had 5, because the row deleted by hand above was
  // still there.
  await shows('全部爆款库已从云端和本地清空，已删除云端 1 个批次、6 条商品；暂无');
  expect(stored()).toMatchObject({ batches: [], products: [] });
});

test('a kill during a write leaves the library whole and the extension paired', async () => {
  client.user.willChoose('信任并配对');
  await send('status');
  await send('batches', capture('before', 5));
  const before = stored().products.length;

  // Watching starts before the capture is sent, or the temporary file could come and go unnoticed.
  // Its first appearance marks the moment for the kill.
  const writing = new Promise<void>((resolve) => {
    const watcher = watch(client.userData, (_event, name) => {
      if (!name?.endsWith('.tmp')) return;
      watcher.close();
      resolve();
    });
  });
  // Not awaited until the client is dead: the kill has to fall into the middle of this request.
  const posted = send('batches', capture('large', 20_000));
  await writing;
  await client.kill();
  await posted;
  // On a busy machine the write may finish before the kill.
  expect([before, before + 20_000]).toContain(stored().products.length);

  await client.start();
  await signInAgain(client);
  // No answer is set for a pairing question after the restart, so success means that the pairing
  // outlived the kill.
  expect(await send('batches', capture('after', 1))).toMatchObject({
    body: { cloud_sync_status: 'success' },
  });
  expect(readdirSync(client.userData).filter((name) => name.includes('damaged'))).toEqual([]);
});
