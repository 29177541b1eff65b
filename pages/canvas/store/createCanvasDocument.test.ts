import { expect, test, vi } from 'vitest';
import type { CanvasNode } from '../../../contracts/canvas/CanvasDocument';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { beginAccountScope } from '../../base/accountScope';
import type { CanvasDocumentStore } from './createCanvasDocument';

const REFRESHED = '画布已在别处更新，已为你刷新';

const move = (document: CanvasDocumentStore, nodeId: string, x: number) =>
  document.applyLayout({ nodes: [{ ...(document.findNode(nodeId) as CanvasNode), position: { x, y: 0 } }] });

test('overlapping edits are all saved, also when the editor closes at once', async () => {
  const { document, open, textId, imageId } = await openPracticeCanvas();
  void document.writeNodePayload(textId, { markdown: '晨光' }, 'edit');
  move(document, imageId, 900);
  void document.addEdge(textId, imageId);
  void document.addNode('video', { x: 10.5, y: 20 });
  move(document, textId, -50);
  document.close();

  const { nodes, edges } = (await open()).getState();
  expect(nodes.map(({ position }) => position.x)).toEqual([-50, 900, 11]);
  expect(nodes[0]?.current_payload).toEqual({ markdown: '晨光' });
  expect(edges).toHaveLength(1);
  expect(document.getState().notice).toBe('');
});

test('queued edits are dropped when the account changes', async () => {
  const { document, stored, textId } = await openPracticeCanvas();
  const edits = ['一', '二'].map((title) => document.patchNode(textId, { title }));
  beginAccountScope({ actor_user_id: 2001 });
  await Promise.all(edits);
  expect(stored.nodes.get(textId)?.title).toBe('一');
});

test('layout changes collapse into one snapshot that holds only what changed', async () => {
  const { document, pass, requests, textId, imageId } = await openPracticeCanvas();
  const [text, image] = document.getState().nodes as [CanvasNode, CanvasNode];
  document.select(textId);
  await pass(300);
  document.select(imageId);
  document.applyLayout({ nodes: [text, { ...image, z_index: 9 }], viewport: { x: 1, y: 2, zoom: 8 } });
  expect(document.getState().nodes[0]).toBe(text);
  await pass(350);

  expect(requests('/snapshot').map(({ body }) => body)).toMatchObject([
    { last_selected_node_id: imageId, viewport: { zoom: 3 }, nodes: [{ id: imageId, z_index: 9 }] },
  ]);
});

test('a reload keeps placeholders, unsaved layout and the identity of unchanged nodes', async () => {
  const { document, stored, textId, imageId } = await openPracticeCanvas();
  const { nodes } = document.getState();
  await document.reload();
  expect(document.getState().nodes).toBe(nodes);

  const placeholder = document.addNodeOptimistic('image', { x: 0, y: 0 }, {}, textId);
  Object.assign(stored.nodes.get(imageId) ?? {}, { title: '别处改的' });
  const loading = document.reload();
  move(document, imageId, 77);
  document.select(imageId);
  document.applyLayout({ viewport: { x: 5, y: 5, zoom: 2 } });
  await loading;

  expect(document.getState()).toMatchObject({
    nodes: [{}, { title: '别处改的', position: { x: 77 } }, { id: placeholder.id }],
    edges: [{ target_node_id: placeholder.id }],
    selectedId: imageId,
    viewport: { zoom: 2 },
  });
  expect(document.getState().nodes[0]).toBe(nodes[0]);
});

test("a placeholder's id is never sent: its layout, selection and edits move to the stored node", async () => {
  const { document, pass, requests, stored, textId } = await openPracticeCanvas();
  const copying = document.duplicateNode(textId);
  const placeholder = document.getState().nodes.at(-1) as CanvasNode;
  expect(placeholder.title).toBe('节点 1 副本');
  move(document, placeholder.id, 333);
  document.select(placeholder.id);
  const renaming = document.patchNode(placeholder.id, { title: '副本' });
  const [copy] = await Promise.all([copying, renaming]);
  await pass(350);

  expect(stored.nodes.get(copy?.id ?? '')).toMatchObject({ title: '副本', position: { x: 333 } });
  expect(stored.selectedNodeId).toBe(copy?.id);
  expect(JSON.stringify(requests(''))).not.toContain('optimistic');
});

test('the second copy of a node does not hide the first', async () => {
  const { document, textId } = await openPracticeCanvas();
  await document.duplicateNode(textId);
  await document.duplicateNode(textId);
  expect(document.getState().nodes.map(({ position }) => position.x)).toEqual([0, 600, 40, 80]);
});

test('a refused copy vanishes again', async () => {
  const { document, order, textId } = await openPracticeCanvas();
  order('httpStatus', '/nodes/duplicate', { value: 503, times: 2 });
  expect(await document.duplicateNode(textId)).toBeNull();
  expect(document.getState().nodes).toHaveLength(2);
});

test('a failed snapshot is repeated, also when nothing else changes', async () => {
  const { document, order, pass, stored, imageId } = await openPracticeCanvas();
  order('httpStatus', '/snapshot', { value: 503 });
  move(document, imageId, 40);
  await pass(1_000);
  expect(document.getState().notice).not.toBe('');
  await pass(20_000);
  expect(stored.nodes.get(imageId)?.position.x).toBe(40);
  expect(document.getState().notice).toBe('');
});

test('a failed snapshot keeps its changes, and stops the deletion that waited for it', async () => {
  const { document, order, requests, stored, textId, imageId } = await openPracticeCanvas();
  order('httpStatus', '/snapshot', { value: 503 });
  move(document, imageId, 40);
  expect(await Promise.all([document.flushLayout(), document.removeNode(textId)])).toEqual([false, false]);
  expect(requests('/snapshot')).toHaveLength(1);

  expect(await document.removeNode(textId)).toBe(true);
  expect([...stored.nodes.values()]).toMatchObject([{ position: { x: 40 } }]);
});

test('a real conflict reloads; a lost reply and a group write cause none', async () => {
  const { document, api, order, stored, textId } = await openPracticeCanvas();
  order('replyLost', '/nodes');
  expect(await document.patchNode(textId, { title: '一' })).toBe(false);
  const group = { title: '分组', node_ids: [textId], bbox: { x: 0, y: 0, width: 1, height: 1 } };
  const operation = { expected_revision: 2, client_op_id: 'canvas-group:1' };
  expect(await document.patchNode(textId, { title: '二' })).toBe(true);
  void document.writeAndReload(() => api.createCanvasGroup(stored.id, { ...group, ...operation }));
  expect(await document.patchNode(textId, { title: '三' })).toBe(true);
  expect(stored.groups.size).toBe(1);

  order('revisionConflict');
  expect(await document.patchNode(textId, { title: '四' })).toBe(false);
  expect(document.getState()).toMatchObject({
    notice: REFRESHED,
    conflict: null,
    workspace: { revision: 5 },
  });
  expect(await document.patchNode(textId, { title: '五' })).toBe(true);
});

test("a video's length is written once, also after a failure, and not onto other media", async () => {
  const { document, order, stored } = await openPracticeCanvas();
  const { id } = (await document.addNode('video', { x: 0, y: 0 })) as CanvasNode;
  await document.writeNodePayload(id, { url: 'https://photos.test/a.mp4' });
  const measured = document.findNode(id) as CanvasNode;
  order('httpStatus', `/nodes/${id}`, { value: 503 });
  expect(await document.persistVideoMetadata(measured, 4)).toBe(false);
  const twice = [4, 4].map((seconds) => document.persistVideoMetadata(measured, seconds));
  expect(await Promise.all(twice)).toEqual([true, true]);
  expect(stored.revision).toBe(3);
  expect(stored.nodes.get(id)?.current_payload).toMatchObject({ attributes: { duration_seconds: 4 } });

  void document.writeNodePayload(id, { url: 'https://photos.test/b.mp4' });
  expect(await document.persistVideoMetadata(measured, 5)).toBe(false);
});

test('a model list that failed to load is asked for again', async () => {
  const { api, open, pass } = await openPracticeCanvas();
  vi.spyOn(api, 'getCanvasModelRoutes').mockRejectedValueOnce(new Error());
  const document = await open();
  expect(document.getState()).toMatchObject({ models: null, modelsError: '模型清单加载失败' });
  await pass(15_000);
  expect(document.getState()).toMatchObject({ models: { image: {} }, modelsError: '' });
});
