/*
 * Takes the asset library page of one running client through import, search, closing, deletion, a
 * damaged index and a list of 500 entries. The tests share the client and its library folder and
 * must run in this order: the first imports the mug and the notes, and later ones search, delete
 * and count what is left. Results are checked on both sides, in the page by its visible names and
 * on disk through `copies` and the index file. Filters and search words are put back where a later
 * test needs the full list.
 */
import './ownDisplay';
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { LocalAssetRecord } from '../../contracts/bridge/assetChannels';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';

const photo = join(projectRoot, 'pages/public/showcase/v6/mug.jpg');

let client: TestClient;
/**
 * `drive` gets a function rather than the client, which is assigned only once `beforeAll` runs.
 */
const { button, openPage } = drive(() => client);
let library: string;
beforeAll(async () => {
  client = await launchClient();
  library = join(client.userData, 'orvanta/assets');
  await signIn(client);
  await openPage('资产库');
});
// If the launch failed there is no client to close, and an error here would only add to the real
// one.
afterAll(() => client?.close());

const text = (words: string) => client.page.getByText(words, { exact: true });
/**
 * The name must match in full, so a card whose name merely contains `mug` isn't taken for it.
 */
const card = (name: string) => client.page.getByRole('listitem').filter({ has: text(name) });
/** Every copy in the library, without its index. */
const copies = () =>
  readdirSync(library, { recursive: true, encoding: 'utf8' }).filter((name) => /_[\da-f]{12}\./.test(name));

/** Pictures that are no longer in the page but still in memory. */
async function removedPictures(): Promise<number> {
  // Counts by way of the browser's debugging protocol, as a script in the page can't list objects
  // that nothing in the page shows. First comes a handle to the prototype of images, then an array
  // of the objects on the heap that inherit from it.
  const protocol = await client.page.context().newCDPSession(client.page);
  const { result } = await protocol.send('Runtime.evaluate', { expression: 'HTMLImageElement.prototype' });
  const { objects } = await protocol.send('Runtime.queryObjects', {
    prototypeObjectId: result.objectId ?? '',
  });
  // The array lives in the page, so the filter runs there too and just its number is sent back.
  const counted = await protocol.send('Runtime.callFunctionOn', {
    objectId: objects.objectId,
    functionDeclaration: 'function () { return this.filter((image) => !image.isConnected).length; }',
    returnByValue: true,
  });
  // The array refers to each image it found. Ending the session lets go of it, so one count
  // doesn't keep pictures alive for the next.
  await protocol.detach();
  return counted.result.value;
}

test('files are copied into the library, and shown by name, kind and picture', async () => {
  await text('暂无可展示资产').waitFor();
  const notes = join(client.root, '随行杯卖点.txt');
  writeFileSync(notes, '保温十二小时');
  client.user.willChoose(photo, notes, join(client.root, '不在了.png'));
  // What was looked for before would hide them.
  await client.page.getByLabel('搜索资产').fill('海报');
  await button('导入资产').click();
  await text('资产 · 2 项').waitFor();
  // One of the three files doesn't exist.
  await client.page.getByRole('alert').getByText('文件或目录已被移动或删除').waitFor();
  // Sorted by character code, 脚 (U+811A) comes before 通 (U+901A), so the order in which the
  // folders are read doesn't matter.
  expect(copies().sort()).toEqual([
    expect.stringMatching(/^脚本\/随行杯卖点_.*\.txt$/),
    expect.stringMatching(/^通用参考\/mug_.*\.jpg$/),
  ]);
  // An image element has the width 0 until its file has loaded, and keeps it if loading fails.
  // More than 0 shows that the copy can really be displayed.
  await expect
    .poll(() =>
      card('mug')
        .locator('img')
        .evaluate((image) => (image as HTMLImageElement).naturalWidth),
    )
    .toBeGreaterThan(0);
});

test('what is looked for is found by name, kind and source', async () => {
  const search = client.page.getByLabel('搜索资产');
  // The name ends in 卖点 without a space, so this also shows that a space after the words doesn't
  // spoil the search.
  await search.fill('卖点 ');
  await text('资产 · 1 项').waitFor();
  expect(await card('mug').count()).toBe(0);
  // Taken after the first removal, so the limit below measures what the rounds add.
  const before = await removedPictures();
  for (let round = 0; round < 15; round++) {
    await search.fill('');
    // Both waits are needed: a round counts only if the picture was really created and then really
    // removed. If each were kept, 15 rounds would add 15 pictures; the limit of 8 leaves room for
    // a few that are not yet collected.
    await card('mug').locator('img').waitFor();
    await search.fill('卖点 ');
    await card('mug').waitFor({ state: 'detached' });
  }
  // The browser would keep removed pictures with automatic sizes, and their cards with them.
  expect(await removedPictures()).toBeLessThan(before + 8);
  await search.fill('');
  await client.page.getByLabel('资产类型').selectOption('图片');
  await card('随行杯卖点').waitFor({ state: 'detached' });
  await card('mug').waitFor();
  // Nothing has been generated so far, so this source leaves the list empty.
  await client.page.getByLabel('资产来源').selectOption('AI 生成资产');
  await text('暂无可展示资产').waitFor();
  // The page stays open for the next test, which needs the mug in sight.
  await client.page.getByLabel('资产类型').selectOption('全部类型');
  await client.page.getByLabel('资产来源').selectOption('全部来源');
});

test('a card that was closed comes back, an asset that was deleted does not, and the file that it came from stays', async () => {
  await card('mug').hover();
  await button('关闭资产卡片：mug').click();
  await card('mug').waitFor({ state: 'detached' });
  await button('恢复查看 1 项已关闭卡片').click();

  await card('mug').hover();
  await card('mug').getByRole('button', { name: '打开' }).click();
  // Should no copy be found, the path is that of the library folder itself, and the comparison
  // with the opened file fails.
  const copy = join(library, copies().find((name) => name.includes('mug')) ?? '');
  await expect.poll(() => client.user.opened()).toEqual([copy]);
  const alert = client.page.getByRole('alert').getByText('文件或目录已被移动或删除');
  // The import of the missing file raised the same words. Unless that alert is gone, the wait
  // after the failed opening could be met by the old one.
  await alert.waitFor({ state: 'detached' });
  // With the copy moved away, opening must fail with an alert. It is moved back afterwards, since
  // the deletion below has to find it.
  renameSync(copy, `${copy}.away`);
  await card('mug').hover();
  await card('mug').getByRole('button', { name: '打开' }).click();
  await alert.waitFor();
  renameSync(`${copy}.away`, copy);

  // The deletion is tried twice: cancelled, it leaves the copy on disk; confirmed, it removes the
  // copy but not the photo it was made from.
  await card('mug').getByRole('button', { name: '详情' }).click();
  await button('删除').click();
  await client.page.getByRole('alertdialog').getByText('「mug」').waitFor();
  await button('取消').click();
  expect(existsSync(copy)).toBe(true);
  await card('mug').hover();
  await card('mug').getByRole('button', { name: '详情' }).click();
  await button('删除').click();
  await button('确认删除').click();
  await text('资产 · 1 项').waitFor();
  expect([existsSync(copy), existsSync(photo)]).toEqual([false, true]);
});

test('results of the account are there too, and are deleted where they were made', async () => {
  // Puts a finished task straight into the storage of the page. The event has to be sent by hand,
  // as browsers report a storage change only to other documents. Names under `.invalid` are
  // reserved and never resolve, so no picture is fetched from outside.
  await client.page.evaluate(() => {
    const task = {
      id: 't1',
      taskId: 'imgv2_1',
      page: 'white',
      businessMode: 'domestic',
      workspace: '白底图',
    };
    const now = new Date().toISOString();
    const tasks = [{ ...task, createdAt: now, status: '已完成', resultImages: ['http://x.invalid/1.png'] }];
    localStorage.setItem('orvx.generation.tasks.v2:account:actor-1001', JSON.stringify(tasks));
    dispatchEvent(new Event('orvx-task-store-change'));
  });
  // The task number is stored in small letters, so capitals show that the search ignores case.
  await client.page.getByLabel('搜索资产').fill('IMGV2_1');
  await text('资产 · 1 项').waitFor();
  await card('白底图-1').hover();
  const details = card('白底图-1').getByRole('button', { name: '详情' });
  await details.click();
  await text('imgv2_1').waitFor();
  // `force` skips Playwright's check that the button is enabled, so the press arrives even if it
  // is marked as disabled. The page has to answer with an explanation and without asking for
  // confirmation.
  await button('删除').click({ force: true });
  await text('生成任务快照暂不能在这里删除').waitFor();
  expect(await client.page.getByRole('alertdialog').count()).toBe(0);
  await client.page.keyboard.press('Escape');
  // The closing dialog gives the focus back, which must not happen while the box is filled.
  await expect.poll(() => details.evaluate((element) => element === document.activeElement)).toBe(true);
  await client.page.getByLabel('搜索资产').fill('');
});

test('what another page saves is there when the library is opened again', async () => {
  // The import happens while another page is open, so the library can show the file only by
  // reading the index again when it is opened.
  await openPage('工单');
  await client.page.evaluate(() =>
    orvanta.importLocalAssets({ files: [{ name: '来自画布.txt', bytes: new Uint8Array([49]) }] }),
  );
  await openPage('资产库');
  await card('来自画布').waitFor();
});

test('a library whose index is damaged names the folder of its files, also once a new index was begun', async () => {
  const path = join(library, 'asset-index.json');
  const before = copies();
  // Without its last 99 characters the list has no closing bracket and can't be parsed. The text
  // is kept to be compared with the file that is set aside.
  const damaged = readFileSync(path, 'utf8').slice(0, -99);
  writeFileSync(path, damaged);
  await client.restart();
  await signInAgain(client);
  await openPage('资产库');
  await client.page.getByRole('alert').getByText(`资产库索引无法读取；文件仍在 ${library}`).waitFor();
  // A library that can't be read must not look like an empty one.
  expect(await text('暂无可展示资产').count()).toBe(0);

  client.user.willChoose(photo);
  await button('导入资产').click();
  await card('mug').waitFor();
  await client.page.getByText(`之前的资产未列出；文件仍在 ${library}`).waitFor();
  // The import adds a copy of its own, so the copies from before need only be among those found
  // now.
  expect(copies()).toEqual(expect.arrayContaining(before));
  // The comparison demands exactly one file set aside, with the damaged text unchanged.
  const kept = readdirSync(library).filter((name) => name.startsWith('asset-index-damaged-'));
  expect(kept.map((name) => readFileSync(join(library, name), 'utf8'))).toEqual([damaged]);
});

test('a large library is listed as the user scrolls, and only the assets in sight are rendered', async () => {
  const path = join(library, 'asset-index.json');
  const [first] = JSON.parse(readFileSync(path, 'utf8')) as LocalAssetRecord[];
  const count = 500;
  // All entries borrow the file of the first record but have their own id, hash and name. The
  // dates fall by a millisecond each, from 2e12 for 卖点 1 to 2e12 − 499 for 卖点 500, so none are
  // equal and the order is fixed.
  const index = Array.from({ length: count }, (_, place) => ({
    ...first,
    id: `asset_${place}`,
    hash: String(place),
    name: `卖点 ${place + 1}`,
    updatedAt: new Date(2e12 - place).toISOString(),
  }));
  // The one beyond `count` is the generated result from the test above, which is kept in the
  // page's storage and not in the index. A wait that runs out gives false, and the poll then
  // writes and refreshes again.
  const isListed = () =>
    text(`资产 · ${count + 1} 项`)
      .waitFor({ timeout: 3000 })
      .then(
        () => true,
        () => false,
      );
  // The test before may still have the host write the index, or the page read it.
  await expect
    .poll(async () => {
      writeFileSync(path, JSON.stringify(index));
      await client.page.getByRole('main').getByRole('button', { name: '刷新' }).click();
      return isListed();
    })
    .toBe(true);
  const wall = client.page.getByRole('list', { name: '资产' });
  await card('卖点 1').hover();
  // The list begins with 120 of the 501 entries, and scrolling adds the others.
  expect(await card('卖点 1').getAttribute('aria-setsize')).toBe('120');
  // One turn of the wheel goes past the end of what is listed so far, so it is repeated until the
  // last entry has been added.
  await expect
    .poll(async () => {
      await client.page.mouse.wheel(0, 1e7);
      return card(`卖点 ${count}`).count();
    })
    .toBe(1);
  expect(await wall.getByRole('listitem').count()).toBeLessThan(100);

  // Fewer columns make the list longer, and then shorter again. A card gets its height when its picture has loaded.
  await expect
    .poll(() =>
      wall
        .locator('img')
        .evaluateAll((pictures) => pictures.every((picture) => (picture as HTMLImageElement).complete)),
    )
    .toBe(true);
  // Gives place and height on screen of the cards whose upper edge is inside the view. Without a
  // parent the view is an empty rectangle from 0 to 0, which no card can be in, so the result is
  // empty.
  const placesInView = () =>
    wall.evaluate((list) => {
      const view = list.parentElement?.getBoundingClientRect() ?? new DOMRect();
      return [...list.children]
        .map((card) => ({ card: card.ariaPosInSet, top: card.getBoundingClientRect().top }))
        .filter(({ top }) => top > view.top && top < view.bottom);
    });
  // The length is measured before the change. A different length afterwards shows that the cards
  // have been laid out anew.
  const resize = async (width: number) => {
    const length = () => wall.evaluate(({ clientHeight }) => clientHeight);
    const before = await length();
    await client.page.setViewportSize({ width, height: 900 });
    await expect.poll(length).not.toBe(before);
  };
  const before = await placesInView();
  // Two empty lists would be equal and prove nothing.
  expect(before).not.toEqual([]);
  await resize(1100);
  await resize(1440);
  // With 0 digits `closeTo` accepts less than half a pixel of difference.
  const same = before.map(({ card, top }) => ({ card, top: expect.closeTo(top, 0) }));
  await expect.poll(placesInView, { timeout: 5000 }).toEqual(same);
});
