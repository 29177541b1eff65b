import { expect, test, vi } from 'vitest';
import { ApiRequestError } from '../../../contracts/errors/ApiRequestError';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { notePress } from '../../base/pressSeries';
import { formFromEditorState } from '../models/CanvasGenerationForm';

const FORM = formFromEditorState(
  { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
  '保温杯',
);

const attachment = (name: string, type = 'image/png') => {
  const file = new File(['GIF89a'], name, { type });
  return { id: name, file, url: '', fileName: name, role: 'reference', label: '', insertedToken: '' };
};

test('a run is journalled before it is sent, polled to its end and charged once', async () => {
  const { document, api, page, pass, spent, journalKey, imageId, onQuotaChanged } =
    await openPracticeCanvas();
  const send = api.runCanvasNode;
  let journalAtSend: unknown;
  const run = vi.spyOn(api, 'runCanvasNode').mockImplementation((...call) => {
    journalAtSend = JSON.parse(page.storage.getItem(journalKey) ?? '');
    return send(...call);
  });
  await Promise.all([document.submitGeneration(imageId, FORM), document.submitGeneration(imageId, FORM)]);
  expect(journalAtSend).toMatchObject([{ nodeId: imageId, request: run.mock.calls[0]?.[2] }]);
  expect(await document.runNode(imageId)).toBeNull();

  await pass(8_000);
  expect(document.findNode(imageId)).toMatchObject({ current_version: 1, active_run: null });
  expect([spent(), page.storage.getItem(journalKey), onQuotaChanged.mock.calls.length]).toEqual([1, '[]', 1]);
});

test.each([
  ['replyLost', undefined, 1],
  ['brokenJson', undefined, 1],
  ['requestLost', undefined, 2],
  ['httpStatus', 429, 2],
])('after %s the sweep brings the result for one charge', async (scenario, value, sent) => {
  const { document, order, pass, requests, spent, imageId } = await openPracticeCanvas();
  order(scenario, `/nodes/${imageId}/run`, { value });
  await document.submitGeneration(imageId, FORM);
  expect(document.getState()).toMatchObject({ recoveryNodeIds: [imageId], notice: '正在恢复连接' });
  expect(await document.submitGeneration(imageId, FORM)).toBeNull();

  await pass(30_000);
  const bodies = requests('/run').map(({ body }) => body);
  expect(bodies).toEqual(Array(sent).fill(bodies[0]));
  expect([spent(), document.findNode(imageId)?.current_version, document.recoveryNeeded(imageId)]).toEqual([
    1,
    1,
    false,
  ]);
  expect(document.getState().notice).toBe('');
});

test('a request stays open when its repetition never leaves, since the first try may have arrived', async () => {
  const { document, api, pass, spent, imageId } = await openPracticeCanvas();
  const run = vi.spyOn(api, 'runCanvasNode');
  run.mockRejectedValueOnce(new ApiRequestError(504, null, ''));
  run.mockRejectedValueOnce(new ApiRequestError(400, { code: 'not-connected' }, ''));
  await document.submitGeneration(imageId, FORM);
  await pass(60_000);
  expect(run.mock.calls).toEqual(Array(3).fill(run.mock.calls[0]));
  expect([spent(), document.recoveryNeeded(imageId)]).toEqual([1, false]);
});

test('a lost request is settled, not renewed, once the canvas has been edited', async () => {
  const { document, order, pass, requests, spent, imageId, textId } = await openPracticeCanvas();
  order('requestLost');
  await document.submitGeneration(imageId, FORM);
  await document.patchNode(textId, { title: '新标题' });
  await pass(60_000);
  expect(new Set(requests('/run').map(({ body }) => JSON.stringify(body))).size).toBe(1);
  expect([spent(), document.recoveryNeeded(imageId), document.getState().notice]).toEqual([
    0,
    false,
    '任务提交失败',
  ]);
});

test.each([
  ['pointsRefused', '额度不足或扣点校验未通过'],
  ['revisionConflict', '画布已在别处更新，已为你刷新'],
])('after %s the node is free again', async (scenario, notice) => {
  const { document, order, spent, imageId } = await openPracticeCanvas();
  order(scenario, `/nodes/${imageId}/run`);
  expect(await document.submitGeneration(imageId, FORM)).toBeNull();
  expect([spent(), document.getState().notice]).toEqual([0, notice]);
  expect(await document.submitGeneration(imageId, FORM)).not.toBeNull();
});

test('a run started elsewhere is not bought again by an editor that has not seen it', async () => {
  const { document, open, order, pass, spent, imageId, textId } = await openPracticeCanvas();
  order('replyLost', '/nodes');
  await document.patchNode(textId, { title: '回复丢了' });
  await (await open()).submitGeneration(imageId, FORM);
  await pass(8_000);
  expect(await document.submitGeneration(imageId, FORM)).toBeNull();
  expect(spent()).toBe(1);
});

test('stopping a run refunds it and frees the node', async () => {
  const { document, pass, spent, imageId } = await openPracticeCanvas();
  await document.submitGeneration(imageId, FORM);
  await pass(2_500);
  expect(await document.cancelRun(imageId)).toBe(true);
  expect([spent(), document.recoveryNeeded(imageId)]).toEqual([0, false]);
});

test('an impatient user who clicks on neither stops the run nor pays for another once it has ended', async () => {
  const { document, pass, spent, imageId } = await openPracticeCanvas();
  async function press(times: number): Promise<void> {
    for (let press = 0; press < times; press += 1) {
      notePress();
      // The button says 停止 while the node runs.
      const isRunning = document.findNode(imageId)?.active_run;
      void (isRunning ? document.cancelRun(imageId) : document.submitGeneration(imageId, FORM));
      await pass(900);
    }
  }
  await press(15);
  expect([spent(), document.findNode(imageId)?.current_version]).toEqual([1, 1]);
  // Who waited for the end to ask for something else isn't held up.
  await document.submitGeneration(imageId, { ...FORM, prompt: '红色保温杯' });
  await pass(10_000);
  expect([spent(), document.findNode(imageId)?.current_version]).toEqual([2, 2]);
});

test.each(['now', 'before a restart'])(
  'clicks that go on after a run has been stopped pay for no other: begun %s',
  async (begun) => {
    const { document: first, open, pass, spent, imageId } = await openPracticeCanvas();
    await first.submitGeneration(imageId, FORM);
    if (begun !== 'now') first.close();
    const document = begun === 'now' ? first : await open();
    await pass(3_500);
    for (let press = 0; press < 5; press += 1) {
      notePress();
      const isRunning = document.findNode(imageId)?.active_run;
      void (isRunning ? document.cancelRun(imageId) : document.submitGeneration(imageId, FORM));
      await pass(900);
    }
    expect(spent()).toBe(0);
    await pass(3_000);
    await document.submitGeneration(imageId, FORM);
    expect(spent()).toBe(1);
  },
);

test('a click on 停止 while the canvas loads the end of the run is not told that it has just begun', async () => {
  const { api, document, pass, imageId } = await openPracticeCanvas();
  await document.submitGeneration(imageId, FORM);
  await pass(3_500);
  vi.spyOn(api, 'getCanvas').mockReturnValueOnce(new Promise(() => {}));
  void document.cancelRun(imageId);
  await pass(100);
  expect(document.findNode(imageId)?.active_run).toBeTruthy();
  await document.cancelRun(imageId);
  expect(document.getState().notice).toBe('');
});

test('a run can still be stopped after its open canvas was opened on a second page', async () => {
  const { document, imageId } = await openPracticeCanvas();
  await document.submitGeneration(imageId, FORM);
  await document.open();
  expect(document.findNode(imageId)?.active_run).toBeTruthy();
  expect(document.getState().recoveryNodeIds).toEqual([]);
});

test('a run that the service no longer knows frees its node', async () => {
  const { document, open, pass, stored, imageId } = await openPracticeCanvas();
  await document.submitGeneration(imageId, FORM);
  document.close();
  await pass(60_000);
  await (await open()).reload();
  Object.assign(stored.nodes.get(imageId) ?? {}, { active_run: null, status: 'idle' });
  stored.runs.clear();
  const later = await open();
  await pass(60_000);
  expect([later.recoveryNeeded(imageId), later.getState().notice]).toEqual([false, '']);
});

test('a long run is polled every 4 s, and after 20 minutes every minute', async () => {
  const { document, order, pass, requests, imageId } = await openPracticeCanvas();
  order('finishAfter', undefined, { value: 9_999 });
  await document.submitGeneration(imageId, FORM);
  await pass(25 * 60_000);
  expect(requests('/refresh')).toHaveLength(301 + 4);
});

const entry = {
  nodeId: 'a',
  request: { expected_revision: 0, client_op_id: 'op' },
  snapshot: { editor: {}, references: [] },
};

test.each([
  ['no list', {}],
  ['two entries of one node', [entry, entry]],
  ['a line break in the id', [{ ...entry, request: { ...entry.request, client_op_id: 'a\nb' } }]],
  ['another key in the request', [{ ...entry, request: { ...entry.request, force: true } }]],
])('a journal with %s refuses every run', async (_, content) => {
  const { document, page, requests, journalKey, imageId } = await openPracticeCanvas();
  page.storage.setItem(journalKey, JSON.stringify(content));
  await document.submitGeneration(imageId, FORM);
  expect(document.getState().notice).toContain('画布原请求恢复记录无法读取');
  expect([requests('/run').length, document.recoveryNeeded(imageId)]).toEqual([0, true]);
});

test('nothing is sent when the journal cannot be written', async () => {
  const { document, page, requests, imageId } = await openPracticeCanvas();
  page.storage.setItem = () => {};
  await document.submitGeneration(imageId, FORM);
  expect(document.getState().notice).toContain('画布原请求未能完整保存');
  expect(requests('/run')).toEqual([]);
});

test('a picture is made although another computer edits the canvas while its references are uploaded', async () => {
  const { document, stored, spent, imageId } = await openPracticeCanvas();
  const generating = document.submitGeneration(imageId, FORM, [attachment('a.png')]);
  stored.revision += 1;
  expect([(await generating) !== null, spent()]).toEqual([true, 1]);
});

test('attached images are uploaded, placed clear of the others and linked once, also across a failed attempt', async () => {
  const { document, order, requests, stored, imageId } = await openPracticeCanvas();
  vi.stubGlobal('createImageBitmap', async () => ({ width: 320, height: 400 }));
  const images = ['a.png', 'b.png', 'c.png'].map((name) => attachment(name));
  order('replyLost', '/edges', { skip: 1 });
  expect(await document.submitGeneration(imageId, FORM, images)).toBeNull();
  expect(document.getState()).toMatchObject({
    notice: '参考图关联失败，尚未生成',
    linkedReferenceImageIds: { [imageId]: ['a.png'] },
  });

  expect(await document.submitGeneration(imageId, FORM, images)).not.toBeNull();
  expect([...stored.nodes.values()].slice(2).map(({ position }) => position)).toEqual(
    // The text card is at 0.
    [256, 692, 1128].map((y) => ({ x: 180, y })),
  );
  expect([requests('/prepare').length, stored.edges.size, requests('/run').length]).toEqual([3, 3, 1]);
});

test.each([
  [[attachment('a.pdf', 'application/pdf')], '参考素材必须是可上传的图片文件'],
  [Array.from({ length: 10 }, (_, index) => attachment(`${index}.png`)), '参考图最多 9 张，请减少图片数量'],
])('unusable attachments are refused before any upload', async (images, notice) => {
  const { document, requests, imageId } = await openPracticeCanvas();
  await document.submitGeneration(imageId, FORM, images);
  expect([document.getState().notice, requests('/prepare').length]).toEqual([notice, 0]);
});
