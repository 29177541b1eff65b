/*
 * Follows finished results through the history page and the task queue: listing, export, redo, and
 * saving again on a second client. `generate` makes two pictures and two collages, and from then
 * on each step adds a known number of files, which `expectFiles` waits for. The ledger is taken
 * before the second client starts and must be the same at the end. All helpers read `client` when
 * they are called, so reassigning it moves them to the new computer.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';
import { PAID_ONCE, submissions } from './submissions';

let client: TestClient;
/**
 * Kept apart from `client`, which is reassigned to the second computer, because that one works
 * with the service of the first.
 */
let first: TestClient | undefined;
const steps = drive(() => client);
const { button, chooseFiles, inPage, openPage, order, savedFiles, screenshots } = steps;
const photo = join(projectRoot, 'service/pictures/w-tumbler.webp');

afterAll(async () => {
  // The second client goes before the first, whose service it uses. If the test fails before the
  // switch, both names hold the same client and it is closed once.
  if (client !== first) await client?.close();
  await first?.close();
});

const expectFiles = (count: number) => expect.poll(() => savedFiles()).toHaveLength(count);

async function resave(name: string, notice: RegExp, place = 0): Promise<void> {
  await inPage('article')
    .filter({ hasText: name })
    .nth(place)
    .getByRole('button', { name: '重新保存' })
    .click();
  await inPage('[role=status], [role=alert]').getByText(notice).waitFor();
}

/** One picture and one collage on each route, made while the history page refreshes beside them. */
async function generate(foreignFolder: string): Promise<void> {
  await openPage('历史记录');
  await inPage().getByText('暂无记录。提交任务后会在这里显示实时状态。').waitFor();
  // Sets the fields of the history record for the order that follows; the names given here are how
  // `resave` finds the records later.
  const named = (task_name: string, more = {}) => order('historyFields', { value: { task_name, ...more } });

  await openPage('白底图');
  await named('旧单图', { output_dir: foreignFolder, source: 'external_agent', agent_request_id: 'agt_1' });
  await order('finishAfter', { value: 3 });
  await chooseFiles([photo]);
  await button('开始生成').click();
  await openPage('历史记录');
  // The refresh is pressed anew on each try, so the picture has to be saved while the history page
  // is busy updating.
  await expect
    .poll(async () => {
      await button('刷新状态').click();
      return savedFiles();
    })
    .toHaveLength(1);
  await openPage('白底图');
  await named('新单图');
  await inPage().getByLabel('图片模型').selectOption('image_gpt_2_5');
  await button('开始生成').click();
  await expectFiles(2);

  await openPage('详情页批量');
  await named('旧母图');
  await chooseFiles([photo]);
  await button('开始批量生成').click();
  await button('知道了').click();
  await named('新母图');
  await inPage().getByText('Vessa 3.5（支持 4K）').click();
  await button('开始生成').click();
  await button('知道了').click();
  // The 2 pictures so far and 9 tiles from each of the two collages make 20.
  await expectFiles(20);
}

test('results are listed, exported, redone and saved again without a charge, also on another computer', async () => {
  first = client = await launchClient({ serviceOptions: process.env.ORVX_SHOTS ? [] : ['--plain'] });
  await signIn(client, 'sub');
  const foreignFolder = join(client.root, 'foreign');
  await generate(foreignFolder);

  await openPage('统一任务队列');
  const rows = inPage('tbody tr');
  await expect.poll(() => rows.count()).toBe(4);
  await screenshots('task-center');
  expect([await steps.axeViolations(), await steps.unreachableControls()]).toEqual([[], []]);
  await rows.filter({ hasText: '外部助手' }).getByRole('button', { name: '结果' }).click();
  await client.page.getByRole('dialog', { name: '外部助手任务结果' }).waitFor();
  await button('关闭任务结果').click();
  // With the history request failing, the page must say so and keep the 4 rows it has. The
  // scenario is removed afterwards, since the steps below need the service to answer.
  await order('httpStatus', { value: 500, times: 0, match: { path: '/account/history' } });
  await inPage().getByText('云端任务记录暂未取得；已保留现有记录，请稍后刷新').waitFor();
  expect(await rows.count()).toBe(4);
  await client.control('DELETE', '/scenarios', {});

  const collage = rows.filter({ hasText: '详情页' }).first();
  for (const row of [collage, rows.filter({ hasText: '白底图' }).first()])
    await row.getByRole('button', { name: /^下载/ }).click();
  // 20 files, 9 more for the collage and 1 more for the picture.
  await expectFiles(30);

  await inPage().getByLabel('任务类型').selectOption('白底图');
  // Started but not awaited: the replacements must be in the page before the export button is
  // pressed, and the promise resolves only through that press.
  const exported = client.page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        // Takes the place of the real download, so the name is caught and no file is written that
        // would upset the counts.
        HTMLAnchorElement.prototype.click = function click(this: HTMLAnchorElement) {
          resolve(this.download);
        };
        const create = URL.createObjectURL;
        URL.createObjectURL = (blob) => {
          // The blob is kept on the global object, because its text is read by a separate
          // `evaluate` below.
          Object.assign(globalThis, { exportedLog: blob });
          return create(blob);
        };
      }),
  );
  await button('导出日志').click();
  expect(await exported).toMatch(/^orvanta-task-log-\d+\.json$/);
  const log: { type: string }[] = JSON.parse(await client.page.evaluate('exportedLog.text()'));
  expect(log.length).toBeGreaterThan(1);
  // The export has to follow the filter: as many entries as there are rows, and each of the
  // selected type.
  expect(log.map(({ type }) => type)).toEqual(Array(await rows.count()).fill('白底图'));
  expect(log.flatMap(Object.keys)).not.toContain('request');

  await openPage('历史记录');
  await resave('详情页图片 / w-tumbler', /^已自动保存 9 个结果/);
  await expectFiles(39);
  const redo = inPage('article')
    .filter({ hasText: 'w-tumbler_白底图' })
    .last()
    .getByRole('button', { name: /重新生成第/ });
  // The first redo is made to fail, the second succeeds. Just one file is added, from 39 to 40.
  await order('taskFailed');
  await redo.click();
  await inPage()
    .getByText(/^单张重做未完成/)
    .waitFor();
  await redo.click();
  await inPage().getByText('单张重做已完成，原结果已保留').waitFor();
  await expectFiles(40);
  await screenshots('history');
  expect(await steps.axeViolations()).toEqual([]);
  await openPage('买家秀生成');
  await order('historyFields', { value: { task_name: '买家秀母图' } });
  await chooseFiles([photo]);
  await inPage().getByLabel('商品名称').fill('保温杯');
  await inPage().getByLabel('母图清晰度').selectOption('1K');
  await button('生成 4 张买家秀').click();
  await expectFiles(44);
  // The comment is ordered after the photos.
  await expect.poll(async () => (await submissions(client, '保温杯')).length).toBe(2);
  const ledger = await submissions(client);
  // Four orders from `generate`, the redo that succeeded, and two for the buyer show with its
  // comment make seven. Entries for which nothing was paid are left out here but stay in `ledger`
  // for the last comparison.
  expect(ledger.filter(({ paid }) => paid > 0)).toEqual(Array(7).fill(PAID_ONCE));

  await first.quit();
  // A new client on the same service starts with no saved files, so what is counted from here on
  // can only come from the history.
  client = await launchClient({ service: first.service });
  await signIn(client, 'sub');
  await openPage('历史记录');
  await resave('旧单图', /^已重新保存历史结果/);
  await resave('新单图', /^已自动保存 1 个结果/);
  await resave('旧母图', /^已重新保存历史结果/);
  await resave('新母图', /^已自动保存 9 个结果/);
  await resave('买家秀母图', /^已自动保存 4 个结果/);
  // 1 + 1 + 9 + 9 + 4, in the order of the lines above.
  await expectFiles(24);

  await button('设置菜单').click();
  await button('退出').click();
  await signInAgain(client, 'main');
  await openPage('统一任务队列');
  // Signed in as `main`, the results made by `sub` can be fetched too: 9 + 4 more files, from 24
  // to 37.
  for (const name of ['新母图', '买家秀母图']) await button(`下载 ${name}`).click();
  await expectFiles(37);
  const paths = savedFiles(/\/(?:detail|buyer_show)\/.+\.\w+$/).map((name) =>
    join(client.home, 'Pictures', name),
  );
  const tiles = await Promise.all(paths.map((path) => sharp(path).metadata()));
  // 35 tiles without the two single pictures. The collages saved twice, 新母图 and 买家秀母图, account for
  // the 18 and the 8, and 旧母图 for the 9, so a tile cut to another size would show.
  expect(tiles.map(({ width, height }) => `${width}x${height}`).sort()).toEqual([
    ...Array(9).fill('256x341'),
    ...Array(18).fill('288x384'),
    ...Array(8).fill('432x576'),
  ]);
  // The first record named this folder as its `output_dir`; saving again must not create it.
  expect(existsSync(foreignFolder)).toBe(false);
  expect(await submissions(client)).toEqual(ledger);
});
