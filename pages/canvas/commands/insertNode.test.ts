// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { watchKeys } from '../../base/pressSeries';
import type { LocalAssetItem } from '../../library/localAssets';
import { createEditor } from '../editor/createEditor';
import { deleteMultiSelection } from './deleteMultiSelection';
import { insertNode } from './insertNode';

watchKeys(window);

const readLocalAssetFile = async () => ({
  ok: true,
  bytes: new TextEncoder().encode('GIF89a'),
  name: 'a.png',
  mimeType: 'image/png',
});

test.each(['文本节点', '图片节点'])(
  'a new %s is selected for a user who waits, not for one who goes on writing',
  async (title) => {
    const { document: canvas, pass, textId } = await openPracticeCanvas();
    Object.assign(orvanta, { readLocalAssetFile });
    const editor = createEditor(canvas, () => '');
    const { selection, media, view, state } = editor;
    const asset = { id: 'a', kind: 'image', filePath: '/a.png' } as LocalAssetItem;
    const add = () =>
      title === '文本节点' ? insertNode(editor, 'markdown') : media.placeHistoryAsset(asset);
    const selected = () => canvas.findNode(canvas.getState().selectedId)?.title;

    selection.selectNode(textId);
    view.setViewport({ x: -5_000, y: 0, zoom: 1 });
    const written = add();
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'a' }));
    await Promise.all([written, pass(1_000)]);
    expect([canvas.getState().selectedId, state.getState().focusedNodeId]).toEqual([textId, null]);
    expect(view.viewport().x).toBe(-5_000);

    await Promise.all([add(), pass(1_000)]);
    expect(selected()).toBe(title);
  },
);

test('cards that are deleted late leave alone what was selected since', async () => {
  const { document: canvas, pass, textId, imageId } = await openPracticeCanvas();
  const editor = createEditor(canvas, () => '');
  const third = canvas.addNode('markdown', { x: 0, y: 600 });
  await pass();
  const thirdId = (await third)?.id ?? '';
  editor.selection.selectMany([textId, imageId]);
  const deleted = deleteMultiSelection(editor);
  editor.selection.selectNode(thirdId);
  await Promise.all([deleted, pass(1_000)]);
  expect(canvas.getState()).toMatchObject({ selectedId: thirdId, nodes: [{ id: thirdId }] });
});
