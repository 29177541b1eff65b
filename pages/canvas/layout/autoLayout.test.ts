import Elk, { type ElkNode } from 'elkjs/lib/elk.bundled';
import { expect, it } from 'vitest';
import { autoLayout, type LayoutNode, layoutBoxOf, layoutChanged } from './autoLayout';

const engine = (root: ElkNode) => new Elk().layout(root);
const node = (id: string, x = 0, y = 0): LayoutNode => ({ id, type: 'image', x, y, width: 320, height: 220 });
const graph = {
  nodes: [node('a', 900, 700), node('b', 505, 1000), node('c')],
  edges: [
    { source: 'a', target: 'b' },
    { source: 'b', target: 'c' },
  ],
};

it('lays a chain out from left to right on the grid, and a second run changes nothing', async () => {
  const result = await autoLayout(graph, undefined, engine);
  expect([...result.values()]).toEqual([144, 708, 1284].map((x) => ({ x, y: 120 })));
  expect(layoutChanged(graph, result)).toBe(true);
  const arranged = { ...graph, nodes: graph.nodes.map((each) => ({ ...each, ...result.get(each.id) })) };
  expect(layoutChanged(arranged, await autoLayout(arranged, undefined, engine))).toBe(false);
});

it('keeps the corner of a selection and ignores edges that leave it', async () => {
  const result = await autoLayout(graph, new Set(['a', 'b']), engine);
  expect(Object.fromEntries(result)).toEqual({ a: { x: 504, y: 696 }, b: { x: 1080, y: 696 } });
});

it('refuses an answer without coordinates', async () => {
  await expect(autoLayout(graph, undefined, async (root) => root)).rejects.toThrow('布局未返回节点坐标：a');
});

it('estimates a missing size from the media', () => {
  const current_payload = { attributes: { width_px: 1920, height_px: '1080' } };
  expect(layoutBoxOf({ ...node('a'), width: 0, height: 0, current_payload })).toEqual({
    width: 416,
    height: 248,
  });
});
