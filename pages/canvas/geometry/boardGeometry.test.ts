import { describe, expect, it } from 'vitest';
import { clampZoom, fitViewport, nearestPort, screenToWorld, zoomAround } from './boardGeometry';
import { edgeEndpoints, edgePathData, flowSegmentPath, pointAtLength } from './edgeGeometry';

const card = (x: number, y = 0) => ({ x, y, width: 320, height: 220 });

describe('viewport', () => {
  it.each([
    [5, 3],
    [0.05, 0.1],
    [Number.NaN, 1],
    [Number.POSITIVE_INFINITY, 1],
  ])('clamps zoom %s to %s', (zoom, clamped) => expect(clampZoom(zoom)).toBe(clamped));

  it.each([1, 2.8, 3])('keeps the point under the anchor when zooming in from %s', (zoom) => {
    const [viewport, anchor] = [
      { x: 30, y: -70, zoom },
      { x: 400, y: 250 },
    ];
    const after = screenToWorld(anchor, zoomAround(viewport, anchor, 1.2));
    expect(after.x).toBeCloseTo(screenToWorld(anchor, viewport).x);
    expect(after.y).toBeCloseTo(screenToWorld(anchor, viewport).y);
  });

  it.each([
    [[], 1200, 800, [0, 0, 1]],
    [[card(0)], 1200, 800, [134.55, 80, 2.91]],
    [[card(0)], 3000, 2000, [1020, 670, 3]],
    [[card(-500), card(1260)], 1200, 800, [330, 345, 0.5]],
  ])('fits boxes %# into %s x %s', (boxes, width, height, expected) => {
    const { x, y, zoom } = fitViewport(boxes, { width, height });
    expect([x, y, zoom].map((value) => Number(value.toFixed(2)))).toEqual(expected);
  });
});

it('finds the nearest port within the limit, never on the excluded node', () => {
  const candidates = [
    { id: 'a', box: card(0) },
    { id: 'b', box: card(480) },
  ];
  const between = { x: 400, y: 110 };
  expect(nearestPort(between, candidates)).toMatchObject({ id: 'a', side: 'right', distance: 80 });
  expect(nearestPort(between, candidates, { excludeId: 'a' })).toMatchObject({ id: 'b', side: 'left' });
  expect(nearestPort(between, candidates, { maxDistance: 60 })).toBeNull();
});

describe('edges', () => {
  it.each([
    ['to the right', card(1320), 'M 320,110 C 600,110 1040,110 1320,110'],
    ['straight below', card(0, 300), 'M 320,110 C 409.6,110 -89.60000000000001,410 0,410'],
    ['to the left', card(-420), 'M 0,110 C 56,110 -156,110 -100,110'],
  ])('draws a target %s', (_, target, path) => {
    const { start, end } = edgeEndpoints(card(0), target);
    expect(edgePathData(start, end)).toBe(path);
  });

  it('interpolates along a sample and stops at both ends', () => {
    const points = [0, 50, 100].map((x) => ({ x, y: 0 }));
    const sample = { points, totalLength: 100 };
    expect([-5, 75, 140].map((distance) => pointAtLength(sample, distance).x)).toEqual([0, 75, 100]);
    expect(flowSegmentPath(sample, 75, 300)).toBe(`M 75,0${' L 100,0'.repeat(12)}`);
  });
});
