// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { notePress } from '../../base/pressSeries';
import { generateNode } from '../commands/generateNode';
import { isNodeBusy } from '../document/canvasNodes';
import { runPictures } from '../document/keyframeSets';
import { createEditor } from '../editor/createEditor';
import { formFromEditorState } from '../models/CanvasGenerationForm';

vi.mock('../../../service/video/sourceVideo', async (original) => ({
  ...(await original<object>()),
  readSourceVideo: async () => ({ path: 'a.mp4', seconds: 10, hasSound: true, width: 320, height: 180 }),
}));

/** An editor over two videos of 10 s. */
async function openVideos() {
  const canvas = await openPracticeCanvas();
  const { document, stored } = canvas;
  const ids: string[] = [];
  for (const name of ['开场', '收尾']) {
    const { id } = (await document.addNode('video', { x: 0, y: 1000 + 300 * ids.length })) as CanvasNode;
    const download_url = `https://files.test/${name}.mp4`;
    const current_payload = { type: 'video', download_url, attributes: { duration_seconds: 10 } };
    Object.assign(stored.nodes.get(id) ?? {}, { current_payload });
    ids.push(id);
  }
  await document.reload();
  const editor = createEditor(document, () => '');
  const derived = () =>
    document.getState().nodes.filter(({ editor_state }) => editor_state.canvas_derivative_spec);
  return { ...canvas, editor, ids, derived, wallet: stored.owner.wallets };
}

/** Three cards of one request, whose run has been asked for. */
async function openKeyframes(points = 50_000) {
  const canvas = await openVideos();
  const { editor, ids, derived, wallet, pass, stored } = canvas;
  wallet.video = points;
  void editor.deriveVideoNodes(ids[0] ?? '', 'video_keyframe_grid', { max_grid_images: 3 });
  await pass(1_500);
  wallet.video = 50_000;
  const card = (index: number) => derived()[index]?.id ?? '';
  const runs = () => stored.runs.size;
  /** The pictures that the cards show, named by run and index. */
  function pictures(): string[] {
    const lists: string[] = [];
    return derived().map(({ current_payload: payload }) => {
      const urls = runPictures(payload);
      if (!lists.includes(urls.join())) lists.push(urls.join());
      return `${lists.indexOf(urls.join())}:${urls.indexOf(payload?.download_url ?? '')}`;
    });
  }
  return { ...canvas, card, runs, pictures };
}

test('one run fills a set of keyframe cards, whichever of them is pressed, and none can be run meanwhile', async () => {
  const { document, card, pass, runs, pictures } = await openKeyframes(10);
  const pressAll = () => Promise.all([2, 1, 0].map((index) => document.runNode(card(index))));
  for (const expected of [1, 2]) {
    await pressAll();
    await document.reload();
    await pressAll();
    await pass(60_000);
    expect([runs(), pictures()]).toEqual([expected, ['0:0', '0:1', '0:2']]);
  }
});

test.each([
  ['restored', 0, ['0:1', '0:2', '0:0']],
  ['restored after they have theirs', 60_000, ['0:1', '0:2', '0:0']],
  ['gone', Infinity, ['0:1', '0:2']],
])(
  'the other cards of a set get their pictures when the running one is deleted and then %s',
  async (_, undoneAfter, expected) => {
    const { document, editor, card, pass, runs, pictures } = await openKeyframes();
    await editor.history.deleteNodes([card(0)]);
    await document.runNode(card(0));
    await pass(Math.min(undoneAfter, 60_000));
    if (undoneAfter < Infinity) void editor.history.undoCanvas();
    await pass(60_000);
    expect([runs(), pictures()]).toEqual([1, expected]);
  },
);

test('what was made from a deleted video finds it again when undo restores it, and so does its group', async () => {
  const { document, editor, ids, derived, pass, stored } = await openVideos();
  const [first = '', second = ''] = ids;
  void editor.deriveVideoNodes(first, 'video_crop', { width: 0.5 });
  await pass(60_000);
  await editor.groups.create(ids.flatMap((id) => document.findNode(id) ?? []));
  await editor.history.deleteNodes([first, second]);
  await editor.history.undoCanvas();
  const restored = document
    .getState()
    .nodes.slice(-2)
    .map(({ id }) => id);
  expect(derived()[0]?.editor_state.canvas_derivative_spec?.source_node_id).toBe(restored[0]);
  expect([...stored.groups.values()].map(({ node_ids }) => node_ids)).toEqual([restored]);
});

test('the first of several new cards comes into view at the press, and later leaves the view alone', async () => {
  const { editor, ids, derived, pass } = await openVideos();
  void editor.deriveVideoNodes(ids[0] ?? '', 'video_keyframe_grid', { max_grid_images: 3 });
  const { x, y, width, height } = editor.view.visibleArea();
  expect(derived()[0]?.position).toEqual({ x: x + width / 2 - 160, y: y + height / 2 - 110 });
  const elsewhere = { x: 0, y: 0, zoom: 1 };
  editor.view.setViewport(elsewhere);
  await pass(60_000);
  expect(editor.view.viewport()).toEqual(elsewhere);
});

test('the video stays selected until the view leaves it for a new card, which has the focus before that', async () => {
  const { document, editor, ids, pass } = await openVideos();
  const [id = ''] = ids;
  const shown: unknown[] = [];
  for (const action of ['video_trim', 'video_crop', 'video_frame_capture', 'video_audio_separate']) {
    editor.view.setViewport({ x: 0, y: -420, zoom: 1 });
    editor.selection.selectNode(id);
    void editor.deriveVideoNodes(id, action);
    const { focusedNodeId } = editor.state.getState();
    shown.push([document.getState().selectedId, document.findNode(focusedNodeId)?.title]);
    await pass(60_000);
  }
  expect(shown).toEqual([
    [id, undefined],
    [id, undefined],
    [id, '取帧'],
    [null, '分离音轨'],
  ]);
});

test('nothing is paid for with the former video of a card that receives another one', async () => {
  const { document, editor, ids, derived, pass, stored } = await openVideos();
  const [first = '', second = ''] = ids;
  void editor.deriveVideoNodes(first, 'video_crop', { width: 0.5 });
  await pass(60_000);
  void editor.media.uploadIntoNode(first, new File(['bytes'], 'a.mp4', { type: 'video/mp4' }));
  const form = formFromEditorState({}, '');
  void generateNode(editor, derived()[0]?.id ?? '', form);
  void editor.concats.getState().concat.submit({ clips: ids.map((id) => ({ source_node_id: id })) });
  void editor.deriveVideoNodes(first, 'video_trim');
  await pass(60_000);
  expect([stored.runs.size, document.getState().nodes.length]).toEqual([1, 5]);
  void editor.deriveVideoNodes(second, 'video_trim');
  await pass(60_000);
  expect(stored.runs.size).toBe(2);
});

test('a card that the service lets be neither linked nor removed does not stay at work', async () => {
  const { editor, ids, api, derived, pass } = await openVideos();
  for (const call of ['createCanvasEdge', 'deleteCanvasNode'] as const)
    vi.spyOn(api, call).mockRejectedValue(new ApiRequestError(403, null));
  void editor.deriveVideoNodes(ids[0] ?? '', 'video_trim');
  await pass(60_000);
  expect(derived().map(isNodeBusy)).toEqual([false]);
});

test.each(['', 'replyLost'])('clicks that go on pay for one result of a video (%s)', async (trouble) => {
  const { editor, ids, order, pass, stored } = await openVideos();
  if (trouble) order(trouble, '/nodes/');
  for (let click = 0; click < 8; click += 1) {
    notePress();
    void editor.deriveVideoNodes(ids[0] ?? '', 'video_trim');
    await pass(800);
  }
  await pass(60_000);
  expect(stored.runs.size).toBe(1);
});

test('each join gets a card of its own and stays in the panel while other cards are selected', async () => {
  const { document, editor, ids, derived, order, pass, stored } = await openVideos();
  const panel = () => editor.concats.getState().concat;
  const join = (...order: number[]) =>
    void panel().submit({ clips: order.map((index) => ({ source_node_id: ids[index] ?? '' })) });
  const results = () => derived().map(({ current_payload }) => current_payload?.download_url);

  // The card of a join that was never run is used again, unless the user has deleted it.
  order('httpStatus', '/nodes/', { value: 422 });
  join(0, 1);
  await pass(1_000);
  const [unused] = document.getState().nodes.slice(-1);
  await document.removeNode(unused?.id ?? '');
  join(0, 1);
  await pass(1_000);
  editor.selection.clear();
  join(0, 1);
  expect(panel().recoveryOnly).toBe(true);
  await pass(60_000);
  const [first] = results();
  join(1, 0);
  await pass(60_000);
  expect([stored.runs.size, results()]).toEqual([2, [first, expect.stringMatching(/^http/)]]);

  editor.concats.open(derived()[0]?.id);
  join(1, 1);
  await pass(60_000);
  expect([stored.runs.size, results().length, results().includes(first)]).toEqual([3, 2, false]);
});
