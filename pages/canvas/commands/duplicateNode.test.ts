// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { watchKeys } from '../../base/pressSeries';
import { pickedReferenceImage } from '../../forms/composer/ComposerImageRef';
import { createEditor } from '../editor/createEditor';
import { duplicateNode } from './duplicateNode';

watchKeys(window);

test('a copy is selected at once and has the unsent request of the original, also for a user who goes on', async () => {
  const { document: canvas, pass, textId, imageId } = await openPracticeCanvas();
  const editor = createEditor(canvas, () => '');
  const { drafts, selection, state } = editor;
  const file = new File(['bytes'], 'a.png', { type: 'image/png' });
  const entered = {
    prompt: '夏日海边',
    settings: { aspect_ratio: '16:9' },
    images: [pickedReferenceImage(file, 'reference')],
  };
  drafts.update(imageId, { ...entered, title: '主图' });
  selection.selectMany([imageId]);

  const first = duplicateNode(editor, imageId);
  expect(canvas.getState().selectedId).toBe(canvas.getState().nodes[2]?.id);
  expect(state.getState().multiSelection).toEqual([]);
  await Promise.all([first, pass(1_000)]);
  const copyId = canvas.getState().nodes[2]?.id ?? '';
  expect([canvas.getState().selectedId, state.getState().focusedNodeId]).toEqual([copyId, copyId]);

  const second = duplicateNode(editor, imageId);
  window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab' }));
  selection.selectNode(textId);
  state.setState({ focusedNodeId: textId });
  await Promise.all([second, pass(1_000)]);
  expect([canvas.getState().selectedId, state.getState().focusedNodeId]).toEqual([textId, textId]);
  const { [imageId]: original, ...copies } = drafts.getState();
  expect(original).toEqual({ ...entered, title: '主图' });
  expect(Object.values(copies)).toEqual([entered, entered]);
});

test('a copied text has the words that are not saved yet', async () => {
  const { document: canvas, pass, stored, textId } = await openPracticeCanvas();
  const editor = createEditor(canvas, () => '');
  editor.texts.type(textId, '绿色');
  await Promise.all([duplicateNode(editor, textId), pass(1_000)]);
  const texts = [...stored.nodes.values()].map(({ current_payload }) => current_payload?.text);
  expect(texts).toEqual([undefined, undefined, '绿色']);
  expect(Object.keys(editor.drafts.getState())).toEqual([textId]);
});

test('a copy that is not stored yet can be copied too; after a refusal the original is selected again', async () => {
  const { document: canvas, pass, order, imageId } = await openPracticeCanvas();
  const editor = createEditor(canvas, () => '');
  editor.drafts.update(imageId, { prompt: '夏日海边' });
  order('replyLost', '/nodes/duplicate');
  const copies = [duplicateNode(editor, imageId)];
  copies.push(duplicateNode(editor, canvas.getState().selectedId ?? ''));
  await Promise.all([...copies, pass(1_000)]);
  const { nodes } = canvas.getState();
  expect(nodes.map(({ id }) => editor.drafts.getState()[id]?.prompt)).toEqual([
    undefined,
    ...Array(3).fill('夏日海边'),
  ]);

  order('httpStatus', '/nodes/duplicate', { value: 503, times: 2 });
  await Promise.all([duplicateNode(editor, imageId), pass(1_000)]);
  expect(canvas.getState()).toMatchObject({ nodes, selectedId: imageId });
  expect(Object.keys(editor.drafts.getState())).toHaveLength(3);
});
