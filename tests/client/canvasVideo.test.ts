/*
 * Checks the video tools of the canvas: deriving cards from a video, drawing keyframes and joining
 * clips. Three canvases are seeded before the sign-in, and the tests pick theirs from ids by
 * position, so the order of that list must be kept; the last test seeds its own. Each test works
 * through the page, then compares charges, nodes and edges in the service, and some download the
 * resulting files and measure them. The client is not restarted in between, so a test starts from
 * wherever the one before left the page.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { CanvasNode } from '../../contracts/canvas/CanvasDocument';
import { ffmpeg, MP4, probeMedia } from '../../service/video/ffmpeg';
import { drive } from './drive';
import { driveBoard, seedNode, selectCard } from './driveBoard';
import { launchClient, type TestClient } from './launchClient';
import { signIn } from './signIn';

let client: TestClient;
let ids: string[];
const { button, order, requests, savedFiles, axeViolations, screenshots } = drive(() => client);
const { card, pointIn, seedCanvas, storedCanvas, openCanvas } = driveBoard(() => client);

beforeAll(async () => {
  client = await launchClient();
  // Without media the node has no video yet; the first test needs that, because it uploads a file
  // of its own whose lengths and sizes it knows.
  const video = (title: string, y: number, media?: string) => seedNode('video', title, 0, y, { media });
  ids = [
    await seedCanvas({ title: '派生', viewport: { x: 560, y: 200, zoom: 1 }, nodes: [video('原片', 0)] }),
    await seedCanvas({ title: '拼接', nodes: [video('开场', 0, '精华瓶'), video('收尾', 300, '台灯')] }),
    await seedCanvas({
      title: '分镜',
      viewport: { x: 200, y: 150, zoom: 0.9 },
      nodes: [video('原片', 0, '精华瓶')],
    }),
  ];
  await signIn(client);
  await client.page.getByRole('dialog').waitFor({ state: 'detached' });
});
afterAll(() => client?.close());

const field = (name: string) => client.page.getByLabel(name, { exact: true });
const rail = () =>
  client.page.getByRole('navigation', { name: '画布工具' }).getByRole('button', { name: '剪辑' });

/**
 * Gives the single charges in one flat list, not one item for each run. Submits with the same
 * request id are looked up once, and a refused run adds nothing, so the length of the list is the
 * number of paid runs.
 */
async function charges(canvasId = '') {
  const runs = (await requests(`/client/canvas/${canvasId}`)).filter(({ kind }) => kind === 'submit');
  const entries = [...new Set(runs.map((run) => run.clientRequestId))].map(
    (id) => client.control('GET', `/submissions/${id}`) as Promise<{ charges: number[] }>,
  );
  return (await Promise.all(entries)).flatMap((entry) => entry.charges);
}

/**
 * Fetches the node's file inside the page, hands it over as plain numbers and writes it to disk
 * for measuring. The stored file name matters, since its ending decides whether sharp or
 * probeMedia reads it.
 */
async function probe(node: CanvasNode | undefined) {
  const body = await client.page.evaluate(
    async (url) => [...new Uint8Array(await (await fetch(url)).arrayBuffer())],
    node?.current_payload?.download_url ?? '',
  );
  const path = join(client.home, node?.current_payload?.file_name ?? 'result');
  writeFileSync(path, Buffer.from(body));
  return path.endsWith('.png') ? sharp(path).metadata() : probeMedia(path);
}

test('each derivative gives linked cards and is paid once; a refused edge leaves none', async () => {
  const [id = ''] = ids;
  const file = join(client.home, 'shots.mp4');
  // Two seconds of white, then two of black, at 320×180, with a tone of four seconds. The one cut,
  // at second 2, splits it into two shots of two seconds, and the results below are reckoned from
  // these numbers.
  const graph = 'color=white:s=320x180:d=2[a];color=black:s=320x180:d=2[b];[a][b]concat;sine=d=4';
  await ffmpeg(['-filter_complex', graph, ...MP4, file]);
  await openCanvas('派生');
  await selectCard(card('原片'));
  // Starts to listen before the click that opens the chooser; the promise is awaited after it.
  const chooser = client.page.waitForEvent('filechooser');
  await client.page
    .getByRole('group', { name: '添加素材' })
    .getByRole('button', { name: '从本地上传' })
    .click();
  await (await chooser).setFiles(file);
  await client.page.getByText('素材已添加').waitFor();

  const row = client.page.getByRole('region', { name: '剪辑' }).getByRole('group', { name: '原片' });
  const press = (name: string) => row.getByRole('button', { name, exact: true }).click();
  // The card can be created, but its link to the video is refused, so the client has to remove the
  // card again.
  await order('httpStatus', { value: 422, match: { path: `/client/canvas/${id}/edges` } });
  await rail().click();
  await press('拆解');
  // Without waiting for the deletion first, the check for a single node could pass before the card
  // was even made.
  await expect.poll(async () => (await requests()).some(({ method }) => method === 'DELETE')).toBe(true);
  await expect.poll(async () => (await storedCanvas(id)).nodes).toHaveLength(1);
  await card('脚本拆解').waitFor({ state: 'detached' });

  const derivations: [string, Record<string, string>?][] = [
    ['按镜头拆分'],
    ['分离音轨'],
    ['裁剪', { '原片 裁剪起点（秒）': '1', '原片 裁剪终点（秒）': '2.5' }],
    ['裁剪画面', { '原片 画面裁剪 宽（%）': '50' }],
    ['取一帧'],
  ];
  // The refused attempt cost nothing, so the first derivative makes one charge, the second two,
  // and so on. Waiting for each charge keeps the runs from overlapping at their start.
  for (const [index, [name, values = {}]] of derivations.entries()) {
    await rail().click();
    for (const [label, value] of Object.entries(values)) await field(label).fill(value);
    await press(name);
    await expect.poll(() => charges(id)).toHaveLength(index + 1);
  }
  await rail().click();
  await press('抽帧');
  await field('网格图数量').selectOption('3');
  expect(await axeViolations()).toEqual([]);
  await screenshots('edit-panel');
  await press('关键帧');
  // The view follows the new cards, and the video is no longer selected.
  await button('重置').click();
  await selectCard(card('原片'));
  await button('脚本拆解').first().dblclick();

  const filled = async () => (await storedCanvas(id)).nodes.filter((node) => node.current_payload);
  // The video itself, two shots, the sound, the trimmed and the cropped video, one frame, three
  // keyframe grids and the script make 1 + 2 + 1 + 1 + 1 + 1 + 3 + 1 = 11.
  await expect.poll(filled).toHaveLength(11);
  const { nodes, edges } = await storedCanvas(id);
  // Five runs from the loop, one for the keyframes and one for the script. The double click on
  // 脚本拆解 must not add an eighth.
  expect(await charges(id)).toEqual(Array(7).fill(0.5));
  // Each node but the video is the target of exactly one edge. Both lists are sorted because edges
  // and nodes need not come in the same order.
  expect(edges.map((edge) => edge.target_node_id).sort()).toEqual(
    nodes
      .slice(1)
      .map((node) => node.id)
      .sort(),
  );
  const titled = (title: string) => nodes.find((node) => node.title === title);
  const grids = nodes.filter(({ title }) => title === '分镜-关键帧');
  expect(new Set(grids.map((node) => node.current_payload?.download_url)).size).toBe(3);
  expect(await probe(grids[2])).toMatchObject({ width: 960 });
  // With a precision of 0, closeTo allows less than half a second of difference, so this accepts
  // 1.5 to 2.5 seconds but not the whole four.
  expect(await probe(titled('镜头 2'))).toMatchObject({ seconds: expect.closeTo(2, 0), hasSound: true });
  expect(await probe(titled('分离音轨'))).toMatchObject({ width: 0, hasSound: true });
  expect(titled('分离音轨')?.editor_state.media_type).toBe('audio');
  // From second 1 to 2.5 leaves 1.5 seconds.
  expect(await probe(titled('视频裁剪'))).toMatchObject({ seconds: expect.closeTo(1.5, 0) });
  // Half of the width of 320 is 160; the height was not changed.
  expect(await probe(titled('画面裁剪'))).toMatchObject({ width: 160, height: 180 });
  expect(await probe(titled('取帧'))).toMatchObject({ width: 320, height: 180 });
  expect(titled('脚本拆解')?.current_payload?.markdown).toContain('镜头 2');

  await button('重置').click();
  await card('分离音轨').press('Enter');
  await button('下载产出').click();
  await client.page.getByText('已保存 1 项到本地输出目录').waitFor();
  const [sound = ''] = savedFiles(/分离音轨.*\.mp3$/);
  expect(await probeMedia(join(client.home, 'Pictures', sound))).toMatchObject({ width: 0, hasSound: true });
});

test('keyframe cards are charged once a run and keep their own pictures after a refusal, a rerun and an undo', async () => {
  const [, , id = ''] = ids;
  await openCanvas('分镜');
  const frames = async () =>
    (await storedCanvas(id)).nodes
      .filter(({ editor_state }) => editor_state.canvas_derivative_set)
      .sort((a, b) => a.position.y - b.position.y);
  // Holds the first picture's address of each run that nextResult has accepted, which is how the
  // next call tells a new run from the old one.
  const seen = new Set<string>();
  /** Waits until the cards show the pictures of a run that was not seen before, each its own. */
  async function nextResult(): Promise<void> {
    await expect
      .poll(async () => {
        const payloads = (await frames()).map(({ current_payload }) => current_payload);
        const { images = [] } = (payloads[0]?.derivative ?? {}) as { images?: { url: string }[] };
        // The old pictures stay in the cards until a new run is done, so three pictures alone are
        // no proof of a new result; the first address must be unknown too.
        const isNew = images.length === 3 && !seen.has(images[0]?.url ?? '');
        return isNew && images.every(({ url }, index) => url === payloads[index]?.download_url);
      })
      .toBe(true);
    // The first card now shows the first picture of the run, so its address stands for the run in
    // the next comparison.
    seen.add((await frames())[0]?.current_payload?.download_url ?? '');
  }
  const select = (index: number) => selectCard(card('分镜-关键帧').nth(index));
  // The name changes from 运行 to 处理中 during a run, and the pattern lets one locator follow the
  // button through both.
  const run = client.page
    .getByRole('group', { name: '节点工具栏' })
    .getByRole('button', { name: /运行|处理中/ });

  await order('pointsRefused');
  await rail().click();
  await button('抽帧').click();
  // The place is measured before the list of choices opens over the button, as the double click
  // below goes to bare coordinates.
  const paid = await pointIn(button('剪辑切点'));
  await field('网格图数量').click();
  // A choice lies over the paid button.
  await client.page.mouse.dblclick(paid.x, paid.y);
  await client.page.locator('[popover]').getByText('为防误扣点未执行，请稍后再点').waitFor();
  await field('网格图数量').selectOption('3');
  await button('关键帧').click();
  await client.page.getByText('额度不足或扣点校验未通过', { exact: true }).waitFor();
  // Starts a run from the second card, then from the third. With runs at 0 and 1, one and then two
  // charges are expected, so the refused first attempt was free.
  for (const [runs, index] of [1, 2].entries()) {
    await select(index);
    await run.click();
    await select(0);
    // The first card is blocked as well although the run was started from another one, so the
    // cards of a set share their run.
    await expect.poll(() => run.getAttribute('aria-disabled')).toBe('true');
    await nextResult();
    expect(await charges(id)).toHaveLength(runs + 1);
  }

  await select(0);
  await run.click();
  // The card is deleted after the charge but before its pictures are awaited, so the result must
  // find its way to a card that was gone for a while.
  await expect.poll(() => charges(id)).toHaveLength(3);
  await client.page.keyboard.press('Delete');
  await expect.poll(frames).toHaveLength(2);
  await client.page.keyboard.press('Control+z');
  await nextResult();
  // Undoing the deletion brings the card back with its new picture and does not pay for a fourth
  // run.
  expect(await charges(id)).toHaveLength(3);
});

test('two videos are joined for one charge after a double click and a lost reply', async () => {
  const [, id = ''] = ids;
  await openCanvas('拼接');
  await rail().click();
  await button('拼接视频').click();
  await field('片段 1 结束秒数').fill('3');
  // Clip 1 ends at second 3, so its half is 1.5: a transition of 2 is refused, and the 1 entered
  // later is accepted.
  await field('转场秒数').fill('2');
  await button('提交拼接').click();
  await client.page.getByText('转场必须小于片段 1 时长的一半').waitFor();
  expect(await axeViolations()).toEqual([]);
  await screenshots('concat-panel');

  await field('转场秒数').fill('1');
  // The service does the work but its answer gets lost. Together with the double click this gives
  // two chances to pay twice, and a single charge of 0.5 is allowed.
  await order('replyLost');
  await button('提交拼接').dblclick();
  await client.page.getByText('视频拼接完成').waitFor();
  expect(await charges(id)).toEqual([0.5]);
  const { nodes } = await storedCanvas(id);
  expect(nodes).toHaveLength(3);
  expect(await probe(nodes[2])).toMatchObject({ seconds: expect.closeTo(6, 0), hasSound: true });
});

test('after a double click on a tool that moves the view, Delete and Enter are not for the video', async () => {
  // A small window and a zoom of 1.6 leave little room, so the view has to move when the new card
  // appears.
  await client.page.setViewportSize({ width: 1100, height: 720 });
  const viewport = { x: 290, y: 180, zoom: 1.6 };
  const nodes = [seedNode('video', '原片', 0, 0, { media: '精华瓶' })];
  const id = await seedCanvas({ title: '放大', viewport, nodes });
  await openCanvas('放大');
  await selectCard(card('原片'));
  await button('脚本拆解').first().dblclick();
  // Both keys are pressed at once after the double click, without waiting for the new card, as
  // that is when they could still reach the video.
  await client.page.keyboard.press('Delete');
  await client.page.keyboard.press('Enter');
  // The new card has become the current one. The single charge and the two remaining nodes then
  // show that Enter started no second run and Delete removed nothing.
  await expect.poll(() => card('脚本拆解').getAttribute('aria-current')).toBe('true');
  await expect.poll(() => charges(id)).toEqual([0.5]);
  expect((await storedCanvas(id)).nodes.map(({ title }) => title)).toEqual(['原片', '脚本拆解']);
});
