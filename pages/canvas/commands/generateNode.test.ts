// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { asPlainObject } from '../../../contracts/values/records';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { pickedReferenceImage } from '../../forms/composer/ComposerImageRef';
import { createEditor } from '../editor/createEditor';
import { formFromEditorState } from '../models/CanvasGenerationForm';
import { generateNode } from './generateNode';

test('nothing is paid for with the former words of a linked text that could not be saved', async () => {
  const { document, order, pass, spent, textId, imageId } = await openPracticeCanvas();
  const editor = createEditor(document, () => '');
  await document.addEdge(textId, imageId);
  await document.writeNodePayload(textId, { markdown: '蓝色', text: '蓝色' });
  const form = formFromEditorState(
    { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' },
    '',
  );
  async function writeAndGenerate(words: string) {
    editor.texts.type(textId, words);
    // Leaving the field saves it, just before the press.
    void editor.texts.saveDraft(textId);
    await Promise.all([generateNode(editor, imageId, form), pass(10_000)]);
  }
  order('httpStatus', `/nodes/${textId}`, { value: 422 });
  await writeAndGenerate('红色');
  expect([spent(), document.getState().notice]).toEqual([0, '连接的文本尚未保存，请稍后再生成']);
  await writeAndGenerate('绿色');
  expect([spent(), document.findNode(textId)?.current_payload?.text]).toEqual([1, '绿色']);
});

test('pictures are ordered with the linked words of their presses, also if they are changed before they are sent', async () => {
  const { document, pass, requests, textId, imageId } = await openPracticeCanvas();
  const editor = createEditor(document, () => '');
  const second = await document.addNode('image', { x: 600, y: 600 });
  const imageIds = [imageId, second?.id ?? ''];
  for (const id of imageIds) await document.addEdge(textId, id);
  await document.writeNodePayload(textId, { markdown: '蓝色', text: '蓝色' });
  const settings = { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' };
  const work = ['绿色', '红色'].flatMap((words, index) => {
    const ordered = generateNode(editor, imageIds[index] ?? '', formFromEditorState(settings, ''));
    editor.texts.type(textId, words);
    return [ordered, editor.texts.saveDraft(textId)];
  });
  // Also the one that waits for its words, so that it isn't ordered a second time with another prompt.
  expect(document.getState().submittingNodeIds).toEqual(imageIds);
  await Promise.all([...work, pass(10_000)]);
  const sent = requests('').filter(({ path }) => path.endsWith(textId) || path.endsWith('/run'));
  expect(sent.map(({ body }) => asPlainObject(asPlainObject(body).current_payload).text)).toEqual([
    ...['蓝色', undefined],
    ...['绿色', undefined],
    '红色',
  ]);
});

test('a picture is ordered with the linked picture of the press, also if it is replaced while a reference is uploaded', async () => {
  const { document, pass, requests, imageId } = await openPracticeCanvas();
  const editor = createEditor(document, () => '');
  const target = await document.addNode('image', { x: 600, y: 600 });
  await document.addEdge(imageId, target?.id ?? '');
  const file = new File(['GIF89a'], 'a.png', { type: 'image/png' });
  await editor.media.uploadIntoNode(imageId, file);
  editor.drafts.update(target?.id ?? '', { images: [pickedReferenceImage(file, 'reference')] });
  const settings = { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' };
  const ordered = generateNode(editor, target?.id ?? '', formFromEditorState(settings, '杯子'));
  await Promise.all([ordered, editor.media.uploadIntoNode(imageId, file), pass(10_000)]);
  const sent = requests('').filter(({ path }) => path.endsWith(imageId) || path.endsWith('/run'));
  expect(sent.map(({ method }) => method)).toEqual(['PATCH', 'POST', 'PATCH']);
});

test('a linked text that waits for an order takes back nothing that another computer has written', async () => {
  const { api, document, pass, textId, imageId } = await openPracticeCanvas();
  const editor = createEditor(document, () => '');
  await document.addEdge(textId, imageId);
  const edit = { current_payload: { text: '蓝色' }, expected_revision: 1, client_op_id: 'a' };
  await api.patchCanvasNode(document.canvasId, textId, edit);
  const settings = { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' };
  const ordered = generateNode(editor, imageId, formFromEditorState(settings, '画'));
  editor.texts.type(textId, '绿色');
  await Promise.all([ordered, editor.texts.saveDraft(textId), pass(10_000)]);
  expect(document.findNode(textId)?.current_payload?.text).toBe('蓝色');
  expect(editor.drafts.getState()[textId]?.text).toBe('绿色');
});

test('nothing is paid for with the former picture of a linked card that is being made anew', async () => {
  const { document, pass, spent, imageId } = await openPracticeCanvas();
  const editor = createEditor(document, () => '');
  const settings = { logical_model_key: 'image_gpt_2_5', aspect_ratio: '1:1', resolution: '1K' };
  const generate = (id: string) => generateNode(editor, id, formFromEditorState(settings, '杯子'));
  const next = document.addNode('image', { x: 900, y: 0 });
  await pass();
  const nextId = (await next)?.id ?? '';
  await document.addEdge(imageId, nextId);
  void generate(imageId);
  await Promise.all([generate(nextId), pass(1_000)]);
  await generate(nextId);
  expect([spent(), editor.state.getState().notice]).toEqual([1, '连接的节点正在处理，请等它完成后再生成']);
  await pass(60_000);
  void editor.media.uploadIntoNode(imageId, new File(['GIF89a'], 'a.png', { type: 'image/png' }));
  await Promise.all([generate(nextId), pass(1_000)]);
  expect(spent()).toBe(1);
  await Promise.all([generate(nextId), pass(1_000)]);
  expect(spent()).toBe(2);
});
