/*
 * Drives a running client through its canvas pages and checks each outcome twice: on the page, and
 * in what the service has stored or charged. One client and one service are shared by the whole
 * run. A typical test seeds a canvas over the control channel, starts the client again on it, acts
 * through the page, then reads the canvas and its ledger back by id. Faults such as late replies
 * or refusals are ordered just before the step that is to meet them, so the order of lines within
 * a test matters.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CanvasDocument } from '../../contracts/canvas/CanvasDocument';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { selectCard } from './driveBoard';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';

const PHOTO = join(projectRoot, 'pages/public/showcase/v6/beach-tumbler.jpg');

let client: TestClient;
/**
 * The client is handed over as a function because it does not exist yet when this line runs;
 * beforeAll assigns it later.
 */
const { button, order, openPage, requests, savedFiles, axeViolations, unreachableControls, screenshots } =
  drive(() => client);

beforeAll(async () => {
  client = await launchClient({ patient: true });
  await signIn(client);
  // The sign-in is complete for these tests once no dialog is left on the page.
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
});
// If the launch itself fails, client is still undefined here, and the optional call keeps that
// first error from being joined by a second one.
afterAll(() => client?.close());

/**
 * Without the exact match, a name is found as a part of longer ones, so 主图 would also find the
 * card 主图 副本.
 */
const card = (title: string) => client.page.getByRole('article', { name: title, exact: true });
const text = (words: string) => client.page.getByText(words, { exact: true });
/**
 * Reads the canvas from the service rather than the page, so an assertion on it proves that an
 * edit was really saved.
 */
const stored = async (id: string) => (await client.control('GET', `/canvases/${id}`)) as CanvasDocument;
const select = (title: string) => selectCard(card(title));

/**
 * Creates a canvas without using the page. The ids come back so that tests can address the canvas
 * in request paths and compare nodes, as the cover check does with nodeIds[0].
 */
async function seed(title: string, nodes: object[], edges: unknown[] = []) {
  return (await client.control('POST', '/canvases', { title, nodes, edges })) as {
    id: string;
    nodeIds: string[];
  };
}

/** Starts the client again, so that no test depends on where the one before has ended. */
async function showList(): Promise<void> {
  // Two tests get here after client.kill(), so quit has to cope with a client that is already
  // gone.
  await client.quit();
  await client.start();
  await signInAgain(client);
  await openPage('创作画布');
}

/**
 * Opens the canvas by its title, so titles have to differ between the tests: the service keeps the
 * canvases of earlier tests after the first one's reset.
 */
async function restartAndOpen(title: string): Promise<void> {
  await showList();
  await button(`打开画布：${title}`).click();
}

/**
 * Leaves the card selected and the composer open, so a caller can try again by pressing 生成 alone.
 */
async function describeAndGenerate(title: string, prompt: string): Promise<void> {
  await select(title);
  await button('直接生成图片').click();
  await client.page.getByRole('textbox', { name: '图片生成指令' }).fill(prompt);
  await button('生成').click();
}

/** The ledger's entry for each run that was requested on a canvas. */
async function ledger(canvasId: string) {
  // A request that is sent again under the same id counts as one run. Submits with the ids a, b, b
  // give two entries, a and b, in the order in which each was first seen.
  const runs = (await requests(`/client/canvas/${canvasId}`)).filter(({ kind }) => kind === 'submit');
  const ids = new Set(runs.map(({ clientRequestId }) => clientRequestId));
  return Promise.all([...ids].map((id) => client.control('GET', `/submissions/${id}`)));
}

/**
 * Matched with toMatchObject, which compares the length of arrays: [PAID_ONCE] therefore also says
 * that there was no second run, and the lists inside it mean exactly one charge and no refund. How
 * often the request was received is left open, so a test that cares adds that field.
 */
const PAID_ONCE = { accepted: 1, charges: [expect.any(Number)], refunds: [], leaks: [] };
/**
 * The drag test counts on this position: its expected end point is reckoned from 620, 200.
 */
const emptyPicture = { node_type: 'image', title: '主图', position_x: 620, position_y: 200 };

test('canvases are created, renamed, duplicated and deleted; the editor takes the whole window', async () => {
  // The empty list can only be shown if the service holds no canvas, so the reset comes before the
  // client is started again.
  await client.control('POST', '/reset', {});
  await showList();
  const { page } = client;
  const navigation = page.getByRole('navigation', { name: '功能导航' });
  await text('还没有画布，点「新建」开始。').waitFor();
  await screenshots('list-empty');

  await button('新建').click();
  await page.getByRole('textbox', { name: '画布名称' }).fill('秋季上新');
  // The editor covers the whole window, so the navigation must be hidden here and visible again
  // once the list is back.
  expect(await navigation.isVisible()).toBe(false);
  await page.mouse.dblclick(900, 240);
  await page.getByRole('menuitem', { name: '图片' }).waitFor();
  await page.keyboard.press('Escape');
  await button('打开项目菜单').click();
  await page.getByRole('menuitem', { name: '创建新画布' }).click();
  await page.getByRole('textbox', { name: '画布名称' }).fill('多余的');
  await button('打开项目菜单').click();
  await page.getByRole('menuitem', { name: '删除画布' }).click();
  // The question names the canvas it is about, which proves that the open canvas is about to be
  // deleted and not the first one.
  await page.getByText(/^“多余的”/).waitFor();
  await button('确认删除').click();
  await button('打开画布：秋季上新').waitFor();
  expect(await button(/^打开画布：/).count()).toBe(1);
  expect(await navigation.isVisible()).toBe(true);

  await button('复制').click();
  await button('打开画布：秋季上新 副本').waitFor();
  expect(await axeViolations()).toEqual([]);
  expect(await unreachableControls()).toEqual([]);
  // The copy stands first in the list. The second press of the double click must neither confirm
  // the deletion nor close the question, which is why the question is awaited and then cancelled.
  await button('删除').first().dblclick();
  await page.getByText(/^“秋季上新 副本”/).waitFor();
  await button('取消').click();
  await button('删除').first().click();
  await button('确认删除').click();
  await button('打开画布：秋季上新 副本').waitFor({ state: 'detached' });

  // The deletion is refused by the service, so the canvas must stay in the list. The error text is
  // awaited first; counting earlier would prove nothing.
  await order('httpStatus', { value: 503, match: { path: '/client/canvas' } });
  await button('删除').click();
  await button('确认删除').click();
  await text('当前服务暂不可用，请稍后重试').waitFor();
  expect(await button('打开画布：秋季上新').count()).toBe(1);
});

test('a picture is generated from a reference, saved, made the cover and handed to the agent', async () => {
  const { id, nodeIds } = await seed('随行杯', [emptyPicture]);
  await restartAndOpen('随行杯');
  const { page } = client;
  await select('主图');
  await screenshots('source-panel');
  await button('直接生成图片').click();
  const composer = page.getByRole('group', { name: '生成指令' });
  await composer.locator('input[type=file]').setInputFiles(PHOTO);
  await composer.getByRole('textbox').fill('夏日海边的保温杯，柔和的影子');
  await button(/^画幅与清晰度/).click();
  await button('16:9').click();
  await button('2K').click();
  expect(await axeViolations()).toEqual([]);
  await screenshots('settings');
  await page.keyboard.press('Escape');
  // The second press must not send anything: received: 1 in the ledger below would be 2 if the
  // same request had gone out twice, and another id would add an entry.
  await button('生成').dblclick();

  // The picture is awaited before the ledger is read, so the run has ended and its charge is
  // final.
  await card('主图').getByRole('img', { name: '画布节点预览' }).waitFor();
  expect(await ledger(id)).toMatchObject([{ ...PAID_ONCE, received: 1, charges: [1.5] }]);
  await page.getByText(/已用\s*1\.50/).waitFor();
  // The uploaded reference becomes a node of its own, the second one, and an edge from it to the
  // picture's node records its use.
  const { nodes, edges } = await stored(id);
  expect(nodes[0]?.editor_state).toMatchObject({
    message: '夏日海边的保温杯，柔和的影子',
    business_mode: 'domestic',
  });
  expect(nodes[1]?.current_payload?.file_name).toBe('beach-tumbler.jpg');
  expect(edges).toMatchObject([{ source_node_id: nodes[1]?.id, edge_type: 'reference' }]);
  expect(await axeViolations()).toEqual([]);
  await screenshots('result');

  await button('下载产出').click();
  await text('已保存 1 项到本地输出目录').waitFor();
  const [file = ''] = savedFiles(/主图.*\.png$/);
  // In a PNG, 8 bytes of signature and 8 of chunk length and type come before the width at byte 16
  // and the height at byte 20, both big-endian. The settings 2K and 16:9 give 2048 by 2048 × 9 /
  // 16 = 1152.
  const bytes = readFileSync(join(client.home, 'Pictures', file));
  expect([bytes.readUInt32BE(16), bytes.readUInt32BE(20)]).toEqual([2048, 1152]);
  await button('保存到资产库').click();
  await text('已存入资产库，共 1 项').waitFor();
  await button('设为画布封面').click();
  await text('已设为画布封面').waitFor();
  expect((await stored(id)).workspace.cover_node_id).toBe(nodeIds[0]);

  await button('打开画布对话').click();
  await page.getByRole('heading', { name: '来自画布的创作' }).waitFor();
  await button('取消引用 主图').waitFor();
});

test('after 复制节点, 生成 pays for the copy with what was just entered, and leaves the original as it was', async () => {
  const picture = { ...emptyPicture, media: '精华瓶', editor_state: { message: '室内' } };
  const { id } = await seed('副本', [picture]);
  await restartAndOpen('副本');
  // Taken before anything is typed, so that the later comparison covers the whole node, its old
  // message 室内 included.
  const [original] = (await stored(id)).nodes;
  await select('主图');
  const composer = client.page.getByRole('group', { name: '生成指令' });
  await composer.locator('input[type=file]').setInputFiles(PHOTO);
  await composer.getByRole('textbox').fill('夏日海边');
  // Half a second of delay makes the press on 生成 fall into the time in which the client has no
  // answer about the copy yet.
  await order('replyLate', { value: 0.5, match: { path: `/client/canvas/${id}/nodes/duplicate` } });
  await button('复制节点').click();
  await button('生成').click();
  await expect.poll(() => ledger(id)).toMatchObject([PAID_ONCE]);
  const { nodes, edges } = await stored(id);
  // What was entered while the original was selected must end up in the copy alone. The single
  // edge checked below shows the same for the reference picture.
  expect(nodes[0]).toEqual(original);
  const copy = nodes.find(({ title }) => title === '主图 副本');
  expect(copy?.editor_state.message).toBe('夏日海边');
  expect(edges).toMatchObject([{ target_node_id: copy?.id, edge_type: 'reference' }]);
});

test('a node is free after a refusal, and pays once when the client is killed before the reply', async () => {
  const { id } = await seed('断电', [emptyPicture]);
  await restartAndOpen('断电');
  // The refused run stays in the ledger with accepted: 0, so the later lists in this test begin
  // with it.
  await order('pointsRefused');
  await describeAndGenerate('主图', '台灯');
  await text('额度不足或扣点校验未通过').waitFor();
  await button('去充值').waitFor();

  // The reply is held back far longer than the test waits, so the client is killed without having
  // learned that its run was accepted.
  await order('replyLate', { value: 600 });
  await button('生成').click();
  await expect.poll(() => ledger(id)).toMatchObject([{ accepted: 0 }, PAID_ONCE]);
  await client.kill();
  await restartAndOpen('断电');

  await card('主图').getByRole('img', { name: '画布节点预览' }).waitFor();
  // Still two entries after the restart: the picture was fetched from the run already paid for,
  // and no third run was started.
  expect(await ledger(id)).toMatchObject([{ accepted: 0 }, PAID_ONCE]);
  await select('主图');
  // Keeps the next run from finishing, as the button 停止 has to be there when it is pressed.
  await order('finishAfter', { value: 9_999 });
  await button('生成').click();
  await button('停止').waitFor();
  await screenshots('running');
  // Sooner, the press would count as one more of those that have started it.
  await client.page.waitForTimeout(3_100);
  await button('停止').click();
  // The stopped run gets back exactly what it was charged, 1 for 1, while the finished run before
  // it keeps its charge without a refund.
  await expect.poll(() => ledger(id)).toMatchObject([{}, PAID_ONCE, { charges: [1], refunds: [1] }]);
});

test('typing and then dragging or leaving at once loses nothing; a real conflict reloads', async () => {
  const note = {
    node_type: 'markdown',
    title: '卖点',
    position_x: 200,
    position_y: 140,
    payload: { markdown: '旧' },
  };
  const { id } = await seed('连续编辑', [note, emptyPicture]);
  await restartAndOpen('连续编辑');
  const { page } = client;
  // Returns right after the text is filled in, without waiting for a save, so the caller's next
  // action meets an edit that is still open.
  async function type(words: string): Promise<void> {
    await card('卖点').dblclick();
    await card('卖点').getByRole('textbox').fill(words);
  }

  // Slow replies make the edits overlap.
  await order('replyLate', { value: 0.5, times: 3, match: { path: `/client/canvas/${id}/` } });
  await type('陶土色磨砂瓶身');
  // The pointer travels from 640, 260 to 740, 320, which is 100 to the right and 60 down. The
  // picture's node thus goes from 620, 200 to 720, 260, and the text typed just before must be
  // stored as well.
  await page.mouse.move(640, 260);
  await page.mouse.down();
  await page.mouse.move(740, 320, { steps: 3 });
  await page.mouse.up();
  await expect
    .poll(async () => (await stored(id)).nodes)
    .toMatchObject([{ current_payload: { markdown: '陶土色磨砂瓶身' } }, { position: { x: 720, y: 260 } }]);

  await type('黄铜色滴管盖');
  await button('返回画布').click();
  await button('打开画布：连续编辑').click();
  await card('卖点').getByText('黄铜色滴管盖').waitFor();
  // The overlapping saves must not get in each other's way: a status of 409 would mean that the
  // client had run into a conflict with itself.
  expect((await requests(`/client/canvas/${id}`)).filter(({ status }) => status === 409)).toEqual([]);

  await order('revisionConflict');
  await select('主图');
  await text('画布已在别处更新，已为你刷新').waitFor();
  // Copying after the reload shows that the client can save again: two nodes and the copy make
  // three.
  await button('复制节点').click();
  await expect.poll(async () => (await stored(id)).nodes.length).toBe(3);
});

test('words written during an outage outlive the editor and the client', async () => {
  const note = { node_type: 'markdown', title: '卖点', position_x: 200, position_y: 140 };
  const { id } = await seed('断网', [note, emptyPicture]);
  await restartAndOpen('断网');
  // Looked up anew on each call, because the client is killed and started again between the two
  // uses.
  const prompt = () => client.page.getByRole('textbox', { name: '图片生成指令' });
  // With times: 0 the failure does not wear off; it lasts until the scenarios are deleted further
  // down.
  await order('httpStatus', { value: 503, times: 0, match: { path: `/client/canvas/${id}/` } });
  await card('卖点').getByRole('textbox').fill('陶土色磨砂瓶身');
  await select('主图');
  await card('卖点').getByText('未保存').waitFor();
  await button('直接生成图片').click();
  await prompt().fill('白色保温杯');
  await button('返回画布').click();
  await button('打开画布：断网').waitFor();
  // A kill leaves no time for an orderly end, so the words must already have been kept by then.
  await client.kill();

  // The outage has to end before the restart, since the canvas could not be opened and saved
  // otherwise.
  await client.control('DELETE', '/scenarios', {});
  await restartAndOpen('断网');
  expect(await card('卖点').getByRole('textbox').inputValue()).toBe('陶土色磨砂瓶身');
  await expect.poll(async () => (await stored(id)).nodes[0]?.current_payload?.text).toBe('陶土色磨砂瓶身');
  await card('卖点').getByText('未保存').waitFor({ state: 'detached' });
  await select('主图');
  expect(await prompt().inputValue()).toBe('白色保温杯');
});

test('a picture is made although the user leaves while its reference is uploaded, and is paid once', async () => {
  const { id } = await seed('先走一步', [emptyPicture]);
  await restartAndOpen('先走一步');
  const { page } = client;
  await select('主图');
  await button('直接生成图片').click();
  await page.getByRole('group', { name: '生成指令' }).locator('input[type=file]').setInputFiles(PHOTO);
  await page.getByRole('textbox', { name: '图片生成指令' }).fill('夏日海边');
  // Holds up the end of the upload, so that the editor is left before the reference is ready and
  // the run can be submitted.
  await order('replyLate', { value: 5, match: { path: '/client/upload/complete' } });
  await button('生成').click();
  await button('返回画布').click();
  await button('打开画布：先走一步').click();
  // The order is still under way, so it can't be given again.
  await button('提交中…').waitFor();
  await button('返回画布').click();
  // Polled while the list is shown, so the submission has to happen without the editor being open.
  await expect.poll(() => ledger(id)).toMatchObject([PAID_ONCE]);
  await button('打开画布：先走一步').click();
  await card('主图').getByRole('img', { name: '画布节点预览' }).waitFor();
  expect(await ledger(id)).toMatchObject([PAID_ONCE]);
});

test('a video is generated from a script of the director, and takes no picture as its content', async () => {
  const { id } = await seed('短片', [{ ...emptyPicture, node_type: 'video', title: '主图视频' }]);
  await restartAndOpen('短片');
  const { page } = client;
  await select('主图视频');
  // The listener must be in place before the click, or the event could pass unnoticed.
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    page.getByRole('group', { name: '添加素材' }).getByRole('button', { name: '从本地上传' }).click(),
  ]);
  await chooser.setFiles(PHOTO);
  await text('视频节点仅支持上传视频文件').waitFor();

  await button('智能编导').click();
  await page.getByLabel('视频脚本').fill('镜头从全景推近到保温杯');
  await screenshots('director');
  await button('应用脚本').click();
  await button('模型').click();
  await screenshots('model-picker');
  await button(/^OMNI/).click();
  await button(/^视频时长与清晰度/).click();
  // An exact label is needed, as 视频时长 is also the beginning of 视频时长与清晰度.
  await page.getByLabel('视频时长', { exact: true }).selectOption('4');
  await page.keyboard.press('Escape');
  // The chosen length has to show on the button before the model is changed again.
  await button(/^视频时长与清晰度：4 秒/).waitFor();
  await button('模型').click();
  await button(/^标准视频/).click();
  await button('生成').click();
  await card('主图视频').locator('video').waitFor();
  expect(await ledger(id)).toMatchObject([{ ...PAID_ONCE, charges: [5] }]);
  // The applied script becomes the node's instruction, which is what the generation works from.
  expect((await stored(id)).nodes[0]?.editor_state.message).toBe('镜头从全景推近到保温杯');
  expect(await axeViolations()).toEqual([]);
  await button('预览').click();
  await page.getByRole('dialog', { name: '预览大图' }).locator('video').waitFor();
  await button('关闭预览').click();
  await button('视频处理').click();
  await screenshots('video');
});
