/*
 * Works on canvas boards with mouse and keyboard and compares what the page shows with what was
 * stored. Each test seeds a board of its own through `open`, whose readers fetch the stored board
 * anew at each call; they are mostly polled, because a change is stored some time after the
 * gesture. All tests share one client, so window size and colour mode are put back after use.
 * Points for the mouse are window pixels, which equal board units as long as a board is neither
 * zoomed nor moved.
 */
import './ownDisplay';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { drive } from './drive';
import { type CanvasSeed, driveBoard, gridCanvas, seedNode, selectCard } from './driveBoard';
import { launchClient, type TestClient } from './launchClient';
import { signIn, signInAgain } from './signIn';

let client: TestClient;
const { button, chooseFiles, openPage, order, requests, savedFiles, axeViolations, screenshots } = drive(
  () => client,
);
const { card, drag, openCanvas, pointIn, seedCanvas, storedCanvas } = driveBoard(() => client);

beforeAll(async () => {
  client = await launchClient({ patient: true });
  await signIn(client);
});
afterAll(() => client?.close());

const text = (words: string) => client.page.getByText(words, { exact: true });
const menuItem = (name: string) => client.page.getByRole('menuitem', { name, exact: true });
const press = (keys: string) => client.page.keyboard.press(keys);
const shifted = ({ x, y }: { x: number; y: number }, dx: number, dy: number) => ({ x: x + dx, y: y + dy });
/** The lower part of a card, clear of its text, its ports and its buttons. */
const gripOf = (title: string) => pointIn(card(title), 0.5, 0.85);

/**
 * Several tests rely on these places: 卖点 at the upper left, 场景 to its right and 备注 below 卖点.
 */
const threeCards = [
  seedNode('markdown', '卖点', 160, 140, { payload: { markdown: '陶土色磨砂瓶身' } }),
  seedNode('image', '场景', 640, 140, { media: '精华瓶' }),
  seedNode('markdown', '备注', 160, 440),
];

/**
 * Opens the board by its title, so each test needs a title that no other board has.
 */
async function open(seed: CanvasSeed) {
  const id = await seedCanvas(seed);
  await openCanvas(seed.title);
  const stored = () => storedCanvas(id);
  return {
    stored,
    // Finds the first card of that title, or undefined, which the tests use to see that a card was
    // removed or has arrived.
    node: async (title: string) => (await stored()).nodes.find((node) => node.title === title),
    edgeCount: async () => (await stored()).edges.length,
  };
}

test('cards are dragged, resized, connected and grouped, undo takes it back, and a restart shows the same board', async () => {
  const { stored, node, edgeCount } = await open({ title: '手势', nodes: threeCards });
  await expect.poll(() => card('场景').locator('img').count()).toBe(1);

  const grip = await gripOf('场景');
  // The card moves from (640, 140) by (60, 40) to (700, 180).
  await drag(grip, shifted(grip, 60, 40));
  await expect.poll(async () => (await node('场景'))?.position).toEqual({ x: 700, y: 180 });
  const corner = await pointIn(card('场景').locator('[data-grip="se"]'));
  // The card keeps its proportions: 160 more in width makes 320 into 480, and the height grows by
  // the same factor of 1.5 from 220 to 330. The 5 pixels downwards don't count.
  await drag(corner, shifted(corner, 160, 5));
  await expect.poll(async () => (await node('场景'))?.size).toEqual({ width: 480, height: 330 });
  await press('Control+z');
  // One undo takes back the whole resize and not just its last movement.
  await expect.poll(async () => (await node('场景'))?.size).toEqual({ width: 320, height: 220 });

  await card('卖点').hover();
  await drag(await pointIn(card('卖点').getByLabel('右侧连接点')), await gripOf('场景'));
  await expect.poll(edgeCount).toBe(1);
  await press('Control+z');
  await expect.poll(edgeCount).toBe(0);
  // The stored board and the drawn edge are checked separately, as either could lag behind the
  // other.
  await client.page.locator('[data-edge-id]').waitFor({ state: 'detached' });
  await press('Control+Shift+z');
  await client.page.locator('[data-edge-id]').waitFor({ state: 'attached' });

  // A click selects the edge and Delete removes it.
  await client.page.mouse.click(590, 270);
  // The click hit the middle of the edge. It runs from the right side of 卖点 at (480, 250) to the
  // left side of 场景 at (700, 290), and halfway between them is (590, 270).
  await press('Delete');
  await expect.poll(edgeCount).toBe(0);

  // A connection dropped on the empty board asks for the card at its end.
  await card('备注').hover();
  await drag(await pointIn(card('备注').getByLabel('右侧连接点')), { x: 700, y: 560 });
  await menuItem('文本').click();
  // The left side of the new card is centred on the point of the drop: with a height of 220, y is
  // 560 − 110 = 450.
  await expect.poll(async () => (await node('文本节点'))?.position).toEqual({ x: 700, y: 450 });
  await expect.poll(() => card('文本节点').getAttribute('aria-current')).toBe('true');
  // The connection was made together with the card.
  expect(await edgeCount()).toBe(1);

  // The frame ends at x = 300, inside both cards on the left, so touching a card is enough to
  // select it. 场景 and the new card start at 700 and stay out.
  await drag({ x: 110, y: 90 }, { x: 300, y: 500 });
  await text('2 个节点').waitFor();
  await screenshots('multi-selection');
  await button('设为分组').click();
  await button('选择分组：分组').waitFor();
  await client.page.mouse.click(1060, 100);
  await button('改名').click();
  await client.page.getByLabel('分组名称').fill('文案');
  await press('Enter');
  await button('选择分组：文案').waitFor();

  // The wheel keeps the point under the pointer where it is.
  await client.page.mouse.move(600, 420);
  await client.page.mouse.wheel(0, 100);
  await text('83%').waitFor();
  await button('抓手工具').click();
  await drag({ x: 600, y: 100 }, { x: 630, y: 120 });
  // One turn of the wheel divides the zoom by 1.2, giving 0.83. To keep (600, 420) in place the
  // view shifts by a sixth of it, (100, 70), and the hand tool adds (30, 20), which makes (130,
  // 90).
  await expect
    .poll(async () => Object.values((await stored()).workspace.viewport).map((value) => value.toFixed(2)))
    .toEqual(['130.00', '90.00', '0.83']);

  await button('浅色模式').click();
  await button('小地图').click();
  const titles = ['卖点', '场景', '备注', '文本节点'];
  // Places on screen depend on the stored cards and on the stored view, so equal boxes after the
  // restart confirm both.
  const boxes = () => Promise.all(titles.map((title) => card(title).boundingBox()));
  const before = await boxes();
  await client.restart();
  await signInAgain(client);
  await openCanvas('手势');
  await button('选择分组：文案').waitFor();
  expect(await boxes()).toEqual(before);
  await client.page.getByRole('img', { name: '画布小地图' }).waitFor();
  expect(await axeViolations()).toEqual([]);
  // The mode outlives the restart, and the tests below use the same client.
  await button('深色模式').click();
});

test('typing loses nothing when another card is dragged at once or the editor is left; a real conflict reloads', async () => {
  const { node } = await open({ title: '书写', nodes: threeCards });
  // A click puts the caret wherever it lands, so Control+End moves it behind the existing words
  // before anything is added.
  const write = async (title: string, words: string) => {
    await card(title).getByLabel('节点正文').click();
    await press('Control+End');
    await client.page.keyboard.insertText(words);
  };

  await write('卖点', '，黄铜滴管');
  const grip = await gripOf('备注');
  // Follows the typing at once, so the save of the text and the save of the new place come close
  // together.
  await drag(grip, shifted(grip, 300, 0));
  await write('备注', '左上角留出文案');
  // Opens the board again straight after typing, with no wait for a save.
  await openCanvas('书写');
  expect(await card('备注').getByLabel('节点正文').inputValue()).toBe('左上角留出文案');
  expect((await node('卖点'))?.current_payload?.markdown).toBe('陶土色磨砂瓶身，黄铜滴管');
  expect((await node('备注'))?.position.x).toBe(460);
  // Saves that follow each other quickly must build on one another: a 409 would mean that the
  // client was in conflict with itself.
  expect((await requests('/client/canvas')).filter(({ status }) => status === 409)).toEqual([]);

  await order('revisionConflict');
  await write('卖点', '。');
  await press('Escape');
  await text('画布已在别处更新，已为你刷新').waitFor();
  // The reload must not throw away the words just typed. They stay in the card, marked as unsaved,
  // and entering and leaving the text once more saves them.
  await text('未保存').waitFor();
  await button('知道了').click();
  await card('卖点').getByLabel('节点正文').click();
  await press('Escape');
  await expect
    .poll(async () => (await node('卖点'))?.current_payload?.text)
    .toBe('陶土色磨砂瓶身，黄铜滴管。');

  // By keyboard: rename the focused card, then select and delete it.
  await press('Tab');
  // The spaces around the name are typed on purpose; the stored title has none.
  await press('Enter');
  await client.page.keyboard.insertText(' 核心卖点 ');
  await press('Enter');
  await expect.poll(() => node('核心卖点')).toBeDefined();
  await press('Enter');
  // The card stays selected while another control has the focus.
  await button('打开项目菜单').focus();
  // Must not remove the card, since the focus is on a button. If it did, the card could not take
  // the focus in the next step.
  await press('Backspace');
  await card('核心卖点').focus();
  await press('Delete');
  await text('已删除，Ctrl+Z 撤销').waitFor();
  await expect.poll(() => node('核心卖点')).toBeUndefined();
  await press('Control+z');
  await expect
    .poll(async () => (await node('核心卖点'))?.current_payload?.text)
    .toBe('陶土色磨砂瓶身，黄铜滴管。');
  await card('场景').click({ button: 'right' });
  await menuItem('创建副本').click();
  await expect.poll(() => node('场景 副本')).toBeDefined();
});

test('a new card and a copy that arrive late leave the keyboard to a user who writes in another card', async () => {
  const { node } = await open({ title: '慢', nodes: threeCards });
  // Slows the next three canvas requests, so that the copy and the new card arrive while the user
  // is writing elsewhere.
  await order('replyLate', { match: { path: '/client/canvas/' }, value: 1, times: 3 });
  await card('场景').click({ button: 'right' });
  await menuItem('创建副本').click();
  await button('添加节点').click();
  await menuItem('文本').click();
  const words = '0123456789'.repeat(8);
  await card('备注').getByLabel('节点正文').click();
  // 80 characters at 50 ms each take four seconds. If a card took the focus on arrival, the digits
  // typed from then on would be missing from 备注.
  await client.page.keyboard.type(words, { delay: 50 });
  expect(await card('备注').getByLabel('节点正文').inputValue()).toBe(words);
  await expect.poll(() => Promise.all([node('场景 副本'), node('文本节点')])).not.toContain(undefined);
});

test('a double click on 复制节点 leaves alone the title behind it, and Delete removes the copy', async () => {
  // Lies 35 higher than 主图 and has a title of 30 characters, long enough to reach behind the tools
  // of 主图.
  const behind = seedNode('image', '后面的卡片'.repeat(6), 420, 365);
  const { stored } = await open({ title: '双击', nodes: [behind, seedNode('image', '主图', 420, 400)] });
  await selectCard(card('主图'));
  await order('replyLate', { match: { path: '/client/canvas/' }, value: 1, times: 2 });
  await button('复制节点').dblclick();
  // Pressed while the reply about the copy is still delayed. Both seeded cards must survive, so it
  // is the copy that gets deleted.
  await press('Delete');
  await text('已删除，Ctrl+Z 撤销').waitFor();
  expect((await stored()).nodes.map(({ title }) => title)).toEqual([behind.title, '主图']);
});

test('by keyboard alone, existing cards are joined and parted, and the focus stays on the board', async () => {
  const { edgeCount } = await open({ title: '键盘', nodes: threeCards });
  const focused = () => client.page.evaluate(() => document.activeElement?.getAttribute('aria-label'));
  // Goes from the card to its right port with Tab, at most 8 times, and opens the menu with Enter.
  // The result counts Enter too, so less than 8 means six Tabs or fewer. If the port isn't
  // reached, the menu doesn't open and the wait fails.
  async function openPortMenu() {
    await card('卖点').focus();
    let presses = 0;
    for (; (await focused()) !== '右侧连接点' && presses < 8; presses += 1) await press('Tab');
    await press('Enter');
    await menuItem('文本').waitFor();
    return presses + 1;
  }
  expect(await openPortMenu()).toBeLessThan(8);
  await screenshots('port-menu');
  await menuItem('连接到：场景').press('Enter');
  await expect.poll(edgeCount).toBe(1);
  // Closing the menu gives the focus back to the port, so the user can go on from there.
  expect(await focused()).toBe('右侧连接点');

  await openPortMenu();
  // For a card that is already connected the menu offers the opposite.
  await menuItem('断开：场景').press('Enter');
  await expect.poll(edgeCount).toBe(0);
  await openPortMenu();
  await menuItem('文本').press('Enter');
  await expect.poll(focused).toBe('文本节点');
  await screenshots('new-card');
  await press('Delete');
  // The focused card is gone, and the focus must pass to another card instead of leaving the
  // board.
  await expect.poll(focused).toBe('场景');
  expect(await axeViolations()).toEqual([]);
});

test('a text is edited in the full-size editor, and the information of its card is copied', async () => {
  const { node } = await open({ title: '展开', nodes: threeCards });
  await card('卖点').hover();
  await button('展开编辑').click();
  const dialog = client.page.getByRole('dialog', { name: '卖点' });
  await dialog.getByLabel('正文').fill('黄铜滴管');
  await dialog.getByRole('button', { name: '保存' }).click();
  await dialog.waitFor({ state: 'detached' });
  expect((await node('卖点'))?.current_payload?.markdown).toBe('黄铜滴管');

  await card('卖点').click({ button: 'right' });
  await menuItem('复制节点信息').click();
  await text('节点信息已复制').waitFor();
  await card('备注').getByLabel('节点正文').click();
  await press('Control+v');
  // 备注 was empty, so its text is exactly what was copied.
  await expect
    .poll(() => card('备注').getByLabel('节点正文').inputValue())
    .toBe('# 卖点\n类型：文本\n正文：黄铜滴管');
});

test('in a small window, presses on cards buy nothing, and the tools of each are in reach', async () => {
  const ready = { media: '精华瓶', editor_state: { message: '夏日海边' } };
  // Four cards in a cross, so that each has neighbours whose panels could get in the way.
  const at = { 上: [420, 0], 左: [0, 300], 右: [840, 300], 下: [420, 600] };
  const nodes = Object.entries(at).map(([title, [x = 0, y = 0]]) => seedNode('image', title, x, y, ready));
  await open({ title: '四张', nodes });
  const { mouse } = client.page;
  // Counts the requests that cost something. Reading and saving the board go to the same path but
  // are of another kind.
  const orders = async () =>
    (await requests('/client/canvas')).filter(({ kind }) => kind === 'submit').length;
  const before = await orders();
  await client.page.setViewportSize({ width: 1100, height: 720 });
  for (const title of Object.keys(at)) {
    // Deselects the card before, whose panel may cover this one.
    await mouse.click(90, 64);
    await button('整理视图').click();
    const name = await pointIn(button(`重命名：${title}`));
    await mouse.click(name.x, name.y);
    // Keeps the single click apart from the double click that follows, so that three quick presses
    // aren't taken together.
    await client.page.waitForTimeout(600);
    await mouse.dblclick(name.x, name.y);
    await client.page.getByLabel('节点名称').press('Escape');
    // `trial` checks that the button is visible and not covered but doesn't press it, so nothing
    // is bought.
    for (const tool of ['运行', '生成']) await button(tool).click({ trial: true });

    const edge = await pointIn(card(title), 0.4, 0.03);
    await drag(edge, { x: edge.x, y: 60 });
    // The pointer is still where the drag ended, near the top of the window. A press there must
    // not buy anything either, whatever the card now lies under.
    await mouse.down();
    await mouse.up();
    await press('Control+z');
  }
  expect(await orders()).toBe(before);
  // The counterpart: a real press adds one order, which shows that the count would have noticed
  // the others.
  await button('运行').click();
  await expect.poll(orders).toBe(before + 1);
  await client.page.setViewportSize({ width: 1440, height: 900 });
});

test('twenty cards are arranged in layers, and both 还原 and undo put them back', async () => {
  // The cards are 9 apart, so the twenty have twenty different values of x.
  const nodes = Array.from({ length: 20 }, (_, index) =>
    seedNode('markdown', `卡片 ${index}`, 200 + index * 9, 200),
  );
  // Each card leads to up to three others: 0 to 1, 2 and 3, then 1 to 4, 5 and 6, and so on until
  // 6 leads to 19. That makes layers of 1, 3, 9 and 7 cards, hence the four columns below.
  const edges = nodes.slice(1).map((_, index) => [Math.floor(index / 3), index + 1]);
  const { stored } = await open({ title: '整理', nodes, edges });
  const columns = async () => new Set((await stored()).nodes.map(({ position }) => position.x)).size;

  await button('自动整理卡片').click();
  await expect.poll(columns).toBe(4);
  await screenshots('arranged');
  await button('还原').click();
  await expect.poll(columns).toBe(20);

  await button('自动整理卡片').click();
  await button('保留').click();
  // Arranging a board that is already arranged changes nothing, and the undo below still takes
  // back the kept layout in one step.
  await button('自动整理卡片').click();
  await text('已经是最整齐的布局了').waitFor();
  await press('Control+z');
  await expect.poll(columns).toBe(20);
});

test('the library fills a card and the history adds all, generated ones too; Delete is off while a dialog is open', async () => {
  const { stored, node } = await open({ title: '素材', nodes: [seedNode('image', '空卡片', 700, 140)] });
  await button('返回画布').click();
  // Makes a generated picture on another page, so that the history has more to offer than the
  // uploaded file.
  await openPage('白底图');
  await chooseFiles([join(projectRoot, 'pages/public/showcase/v6/lamp.jpg')]);
  await button('开始生成').click();
  await expect.poll(() => savedFiles(/\.jpg$/)).toHaveLength(1);
  await openCanvas('素材');
  // Selects the card by its upper part, 160 to the right of its corner and 20 below it.
  await client.page.mouse.click(860, 160);
  await card('空卡片').getByRole('button', { name: '从资产库选择' }).first().click();
  const picker = client.page.getByRole('dialog', { name: '选择替换图片素材' });
  // Has to be set before the press that opens the system's file dialog.
  client.user.willChoose(join(projectRoot, 'pages/public/showcase/v6/mug.jpg'));
  await button('上传文件').click();
  await picker.getByTitle('mug').click();
  // The card is still selected behind the dialog. Its new file name, checked below, shows that
  // this didn't delete it.
  await press('Delete');
  await screenshots('asset-picker');
  expect(await axeViolations()).toEqual([]);
  await button('使用这个素材').click();
  await expect.poll(async () => (await node('空卡片'))?.current_payload?.file_name).toMatch(/mug/);

  await button('历史').click();
  await button('批量选择').click();
  await client.page.getByRole('checkbox', { name: /的全部资产$/ }).check();
  await button('添加到画布').click();
  await text('已选 0 项').waitFor();
  // The filled card, the uploaded mug and the generated lamp.
  expect((await stored()).nodes.map(({ current_payload }) => current_payload?.type)).toEqual([
    'image',
    'image',
    'image',
  ]);
  await button('取消选择').click();
  const imported = client.page.getByRole('listitem').filter({ has: client.page.getByAltText('mug') });
  await imported.hover();
  await imported.getByRole('button', { name: '下载' }).click();
  await expect.poll(() => savedFiles(/mug/)).toHaveLength(1);
  await screenshots('history');
  expect(await axeViolations()).toEqual([]);

  await button('模版').click();
  await button(/^使用模版：/)
    .first()
    .waitFor();
  await screenshots('templates');
  await button(/^使用模版：/)
    .first()
    .click();
  await client.page.getByRole('region', { name: '模板库' }).waitFor({ state: 'detached' });
});

test('of 5,000 cards only those near the view are elements; far out they are shapes that can be dragged, and their layout can be stopped', async () => {
  const { node } = await open({ ...gridCanvas(5000, 70), viewport: { x: 600, y: 300, zoom: 1 } });
  const cards = client.page.getByRole('article');
  await card('卡片 2555').waitFor();
  expect(await cards.count()).toBeLessThan(60);

  // The card being edited stays while the view leaves it behind.
  await card('卡片 2554').getByLabel('节点正文').click();
  await client.page.mouse.move(600, 300);
  while (!(await text('10%').isVisible())) await client.page.mouse.wheel(0, 100);
  // The single element left is the card being edited; removing it would take the user's caret with
  // it. The others are drawn without elements of their own.
  await expect.poll(() => cards.count()).toBe(1);

  await client.page.locator('[data-canvas-viewport-moving="false"]').waitFor();
  // The zoom kept the board's origin at (600, 300), so a card of 320 by 220 there is 32 by 22
  // pixels with its middle at (616, 311). At 10% a drag by (5, 4) pixels moves it by (50, 40) on
  // the board.
  await drag({ x: 616, y: 311 }, { x: 621, y: 315 });
  await expect.poll(async () => (await node('卡片 2555'))?.position).toEqual({ x: 50, y: 40 });
  await screenshots('far');

  await button('自动整理卡片').click();
  // Stopping counts only while the work is going on, so its message is awaited first.
  await text('正在整理卡片…').waitFor();
  await screenshots('arranging');
  await button('停止').click();
  await text('已停止整理，卡片没有移动').waitFor();
});
