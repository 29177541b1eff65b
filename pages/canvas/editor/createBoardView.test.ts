// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { openPracticeCanvas } from '../../../tests/canvasPages';
import { boxesOverlap, nodeBoxOf } from '../geometry/boardGeometry';
import { createEditor } from './createEditor';

test('a canvas that was left with no card in view shows its cards when it is opened again', async () => {
  const { document, pass } = await openPracticeCanvas();
  const { open, close, view } = createEditor(document, () => '');
  const showsCards = () =>
    document.getState().nodes.some((node) => boxesOverlap(nodeBoxOf(node), view.visibleArea()));
  view.setSize({ width: 1200, height: 800 });
  open();
  await pass(1000);
  view.panTo({ x: 50_000, y: 0 });
  await document.reload();
  expect(showsCards()).toBe(false);
  close();
  await pass(1000);
  open();
  await pass(1000);
  expect(showsCards()).toBe(true);
});
