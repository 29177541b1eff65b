// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import type { CanvasGroup, CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { insertNode } from '../commands/insertNode';
import { openTextEdit, saveTextEdit } from '../commands/saveTextEdit';
import { placeholderEdgeId } from '../document/canvasProtocol';
import { aNode, anEdge, openTestEditor } from './testing/openTestEditor';

const nodes = [aNode('a'), aNode('b', 500), aNode('c', 1000)];

it('undo moves cards back, but removes no new card, keeps new content and revives none that went elsewhere', async () => {
  const { editor, document, history, node, links } = await openTestEditor({
    nodes,
    edges: [anEdge('b', 'c')],
  });
  history.recordHistory();
  document.applyLayout({ nodes: [{ ...node('a'), position: { x: 40, y: 50 } }] });
  await editor.texts.save('a', '新的正文');
  await document.removeNode('c');
  await document.addNode('image', { x: 0, y: 400 });
  await document.addEdge('new-1', 'a', 'reference');

  await history.undoCanvas();
  expect(document.getState().nodes.map(({ id }) => id)).toEqual(['a', 'b', 'new-1']);
  expect(node('a')).toMatchObject({ position: { x: 0, y: 0 }, current_payload: { text: '新的正文' } });
  expect(links()).toEqual(['new-1>a']);
  await history.redoCanvas();
  expect(node('a').position).toEqual({ x: 40, y: 50 });
});

it('undo restores deleted cards with their content and edges, each once, also after a refusal', async () => {
  const picture = { preview_url: 'https://cdn.test/paid.png' };
  const { api, document, history, links } = await openTestEditor({
    nodes: [aNode('a'), aNode('b', 500, 0, { type: 'image', current_payload: picture })],
    edges: [anEdge('a', 'b')],
  });
  history.recordHistory();
  await Promise.all([history.deleteNodes(['b']), history.undoCanvas()]);
  expect(document.getState().nodes).toMatchObject([
    { id: 'a' },
    { id: 'new-1', position: { x: 500 }, current_payload: picture },
  ]);
  expect(links()).toEqual(['a>new-1']);

  await history.deleteNodes(['new-1']);
  api.createCanvasNode.mockRejectedValueOnce(Object.assign(new Error(), { status: 400 }));
  for (let step = 0; step < 4; step++) await history.undoCanvas();
  expect(document.getState().nodes).toHaveLength(2);
  expect(links()).toHaveLength(1);
});

it('undo keeps a card in the proportions of a picture that has arrived since', async () => {
  const picture = { type: 'image', current_payload: { preview_url: 'https://cdn.test/a.png' } } as const;
  const { history, mediaFit, node } = await openTestEditor({ nodes: [aNode('a', 0, 0, picture)] });
  history.recordHistory();
  mediaFit.fitNodeToMedia(node('a'), 1600, 900);
  await history.undoCanvas();
  expect(node('a').size).toEqual({ width: 320, height: 180 });
});

it('steps taken faster than the service answers still undo and redo each edge once', async () => {
  const { history, links } = await openTestEditor({ nodes });
  await Promise.all([
    history.connect('a', 'b'),
    history.connect('b', 'c'),
    history.undoCanvas(),
    history.undoCanvas(),
  ]);
  expect(links()).toEqual([]);
  await Promise.all([history.redoCanvas(), history.redoCanvas()]);
  expect(links()).toEqual(['a>b', 'b>c']);
});

it('a connection that is drawn twice, or again after a lost reply, gives the card its input once', async () => {
  const edges = [anEdge('a', 'b')];
  const { api, history, links } = await openTestEditor({ nodes, edges });
  await history.connect('a', 'b');
  api.createCanvasEdge.mockImplementationOnce(async () => {
    edges.push(anEdge('b', 'c'));
    throw new Error('The reply was lost');
  });
  await history.connect('b', 'c');
  await history.connect('b', 'c');
  expect([links(), api.createCanvasEdge.mock.calls.length]).toEqual([['a>b', 'b>c'], 1]);
});

it('a click on a card uses up no step and keeps redo', async () => {
  const { document, gestures, history, node } = await openTestEditor({ nodes });
  gestures.startDrag(node('a'), { x: 0, y: 0 });
  gestures.release({ x: 30, y: 0 });
  const drag = (x: number) => {
    gestures.startDrag(node('a'), { x: 0, y: 0 });
    gestures.move({ x, y: 0 });
    gestures.release({ x, y: 0 });
  };
  drag(40);
  drag(0);
  await history.undoCanvas();
  drag(0);
  expect(document.getState().nodes[0]?.position.x).toBe(0);
  await history.redoCanvas();
  expect(node('a').position.x).toBe(40);
});

it('undo gives a deleted card back the words that were typed for it', async () => {
  const { drafts, history } = await openTestEditor({ nodes });
  drafts.update('a', { prompt: '晨光' });
  await history.deleteNodes(['a']);
  await history.undoCanvas();
  expect(drafts.getState()).toEqual({ 'new-1': { prompt: '晨光' } });
});

it('a copy can be dragged or deleted while the service stores it, and undo takes that back', async () => {
  const { document, gestures, history, node } = await openTestEditor({ nodes: [aNode('a')] });
  const copy = () => {
    const isStored = document.duplicateNode('a');
    return { isStored, placeholder: document.getState().nodes.at(-1) as CanvasNode };
  };
  const dragged = copy();
  gestures.startDrag(dragged.placeholder, { x: 0, y: 0 });
  gestures.move({ x: 100, y: 0 });
  await dragged.isStored;
  gestures.release({ x: 100, y: 0 });
  expect(node('new-1').position).toEqual({ x: 140, y: 40 });
  await history.undoCanvas();
  expect(node('new-1').position).toEqual({ x: 40, y: 40 });

  await history.deleteNodes([copy().placeholder.id]);
  expect(document.getState().nodes).toHaveLength(2);
  await history.undoCanvas();
  expect(document.getState().nodes).toHaveLength(3);
});

it('undo of a step that was taken while a derived card was being stored leaves its edge alone', async () => {
  const { api, document, history, links } = await openTestEditor({ nodes });
  const placeholder = document.addNodeOptimistic('image', { x: 0, y: 400 }, {}, 'a');
  history.recordHistory();
  const stored = await document.persistOptimisticNode(placeholder.id);
  await document.addEdge('a', stored?.id ?? '', 'derived', placeholderEdgeId(placeholder.id));
  await history.undoCanvas();
  expect([links(), api.deleteCanvasEdge.mock.calls]).toEqual([['a>new-1'], []]);
});

it('cards return to their group together, also when one of them is restored at the second try', async () => {
  const { api, groups, history } = await openTestEditor({ nodes });
  const group = { id: 'group', title: '分组', node_ids: ['a', 'b'] } as CanvasGroup;
  api.listCanvasGroups.mockResolvedValueOnce({ groups: [group], revision: 7 });
  await groups.refresh();
  await history.deleteNodes(['b', 'a']);
  api.createCanvasNode
    .mockResolvedValueOnce(aNode('first'))
    .mockRejectedValueOnce(Object.assign(new Error(), { status: 400 }));
  await history.undoCanvas();
  await history.undoCanvas();
  expect(api.createCanvasGroup.mock.lastCall?.[1]).toMatchObject({ node_ids: ['first', 'new-1'] });
});

it('keeps 50 steps, and a new step ends redo', async () => {
  const { document, history, node } = await openTestEditor({ nodes });
  for (let x = 1; x <= 51; x++) {
    history.recordHistory();
    document.applyLayout({ nodes: [{ ...node('a'), position: { x, y: 0 } }] });
  }
  for (let step = 0; step < 60; step++) await history.undoCanvas();
  history.recordHistory();
  await history.redoCanvas();
  expect(node('a').position.x).toBe(1);
});

it.each([
  ['next', aNode('c', 1000), 640],
  ['next free', aNode('c', 600, 880), 1000],
])('inserts into the %s slot around the centre of the view', async (_, third, x) => {
  const { editor, document, node } = await openTestEditor({
    nodes: [aNode('a'), aNode('b', 500), third],
    viewport: { x: 100, y: 0, zoom: 0.5 },
  });
  await insertNode(editor, 'markdown');
  expect(node('new-1').position).toEqual({ x, y: 900 });
  expect(document.getState().selectedId).toBe('new-1');
});

it('the full-size editor does not overwrite a text that changed meanwhile', async () => {
  const { editor, node } = await openTestEditor({ nodes });
  openTextEdit(editor, 'a');
  await editor.texts.save('a', '别处的修改');
  expect(await saveTextEdit(editor, '我的草稿')).toBe('原文档已更新，请重新打开后编辑');
  expect(node('a').current_payload?.text).toBe('别处的修改');
});

it('a text counts as saved when only the reply was lost', async () => {
  const stored = [aNode('a')];
  const { api, document, drafts, texts } = await openTestEditor({ nodes: stored });
  api.patchCanvasNode.mockImplementationOnce(async () => {
    stored[0] = aNode('a', 0, 0, { current_payload: { text: '新的正文' } });
    throw new Error('The reply was lost');
  });
  texts.type('a', '新的正文');
  expect(await texts.saveDraft('a')).toBe(false);
  await document.reload();
  await expect.poll(() => drafts.getState()).toEqual({});
});

it('a text is saved after a change on another computer has refused it once', async () => {
  const { api, drafts, node, texts } = await openTestEditor({ nodes: [aNode('a')] });
  const conflict = Object.assign(new Error(), { detail: { code: 'canvas.revision_conflict' } });
  api.patchCanvasNode.mockRejectedValueOnce(conflict);
  texts.type('a', '新的正文');
  await texts.saveDraft('a');
  await expect.poll(() => drafts.getState()).toEqual({});
  expect(node('a').current_payload?.text).toBe('新的正文');
});
