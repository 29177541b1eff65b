// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { buildScene, drawsShapes, nextRegion, sceneWithin } from '../geometry/scene';
import { aNode, anEdge, openTestEditor } from './testing/openTestEditor';

const picture = { type: 'image', current_payload: { preview_url: 'https://cdn.test/a.png' } } as const;
const nodes = [aNode('a', 0, 0, picture), aNode('b', 600)];

it('a drag leaves the node list alone until it ends, also when it is interrupted', async () => {
  const { document, gestures, node } = await openTestEditor({ nodes, viewport: { x: 0, y: 0, zoom: 2 } });
  const before = document.getState().nodes;
  gestures.startDrag(node('a'), { x: 10, y: 10 });
  gestures.move({ x: 111, y: 70 });
  expect(document.getState().nodes).toBe(before);
  gestures.cancel();
  expect(node('a').position).toEqual({ x: 51, y: 30 });
});

it('a picture that loads during a resize is fitted afterwards, once, and then keeps its proportions', async () => {
  const { gestures, mediaFit, node } = await openTestEditor({ nodes });
  const widenBy = (x: number, meanwhile = () => {}) => {
    gestures.startNodeResize(node('a'), 'e', { x: 0, y: 0 });
    gestures.move({ x, y: 0 });
    meanwhile();
    gestures.release({ x, y: 0 });
  };
  widenBy(80, () => mediaFit.fitNodeToMedia(node('a'), 1000, 1000));
  expect(node('a').size).toEqual({ width: 400, height: 400 });
  widenBy(400);
  mediaFit.fitNodeToMedia(node('a'), 1000, 500);
  expect(node('a').size).toEqual({ width: 800, height: 800 });
});

it.each([
  ['a click', { x: 322, y: 102 }, [], null],
  ['one card', { x: 600, y: 0 }, ['a'], 'a'],
  ['two cards', { x: 601, y: 0 }, ['a', 'b'], null],
])('a marquee over %s', async (_, end, multiSelection, selectedId) => {
  const { document, gestures, state } = await openTestEditor({ nodes });
  gestures.startMarquee({ x: 318, y: 98 });
  gestures.release(end);
  expect([state.getState().multiSelection, document.getState().selectedId]).toEqual([
    multiSelection,
    selectedId,
  ]);
});

it('a Shift click adds to the card that a plain click selected, and takes a card out again', async () => {
  const { document, selection, state } = await openTestEditor({ nodes });
  selection.selectNode('a');
  selection.toggleNode('b');
  expect([state.getState().multiSelection, document.getState().selectedId]).toEqual([['a', 'b'], null]);
  selection.toggleNode('a');
  expect([state.getState().multiSelection, document.getState().selectedId]).toEqual([['b'], 'b']);
});

it('a connection near a port marks its card, but released outside the card it asks for a new node', async () => {
  const { gestures, state, node, api } = await openTestEditor({ nodes });
  gestures.startConnection(node('a'), 'right');
  gestures.move({ x: 560, y: 110 });
  expect(gestures.getState().linkTargetId).toBe('b');
  gestures.release({ x: 560, y: 110 });
  expect(state.getState().insertMenu).toMatchObject({ sourceNodeId: 'a', screen: { x: 560, y: 110 } });
  expect(api.createCanvasEdge).not.toHaveBeenCalled();
});

it.each([
  [-919, true],
  [-920, false],
])('opens at the stored view only when it shows a card (x = %i)', async (x, kept) => {
  const { view } = await openTestEditor({ nodes, viewport: { x, y: 0, zoom: 1 } });
  expect(view.viewport().x === x).toBe(kept);
});

it.each([
  ['a short pan', { x: 200, y: -200, zoom: 0.45 }, true, true],
  ['a long pan', { x: 260, y: 0, zoom: 0.45 }, true, false],
  ['a wheel step', { x: 0, y: 0, zoom: 0.54 }, true, true],
  ['the end of a zoom', { x: 0, y: 0, zoom: 0.54 }, false, false],
  ['a step into low detail', { x: 0, y: 0, zoom: 0.39 }, true, false],
])('the rendered region after %s', (_, viewport, moving, kept) => {
  const stage = { width: 1200, height: 800 };
  const region = nextRegion(null, { x: 0, y: 0, zoom: 0.45 }, stage, false);
  expect(nextRegion(region, viewport, stage, moving) === region).toBe(kept);
});

it('zooming in from far out keeps the shapes until the view rests', () => {
  const stage = { width: 1200, height: 800 };
  const far = nextRegion(null, { x: 0, y: 0, zoom: 0.3 }, stage, false);
  const zooming = nextRegion(far, { x: 0, y: 0, zoom: 0.6 }, stage, true);
  const resting = nextRegion(zooming, { x: 0, y: 0, zoom: 0.6 }, stage, false);
  expect([zooming, resting].map(({ detailZoom }) => drawsShapes(detailZoom, 500))).toEqual([true, false]);
});

it('keeps an edge that only crosses the area, and drops one with a missing node', () => {
  const scene = buildScene(
    [aNode('left', -5000), aNode('right', 5000)],
    [anEdge('left', 'right'), anEdge('left', 'gone')],
  );
  const near = sceneWithin(scene, { x: 0, y: 0, width: 1000, height: 1000 });
  expect([near.nodes, near.edges.map(({ edge }) => edge.id)]).toEqual([[], ['left>right']]);
  expect([drawsShapes(0.3, 20), drawsShapes(0.3, 500), drawsShapes(0.1, 20)]).toEqual([false, true, true]);
});
