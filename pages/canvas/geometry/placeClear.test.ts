import { expect, it } from 'vitest';
import { boxesOverlap } from './boardGeometry';
import { placeClear } from './placeClear';

const area = { x: 0, y: 0, width: 1000, height: 600 };
const size = { width: 400, height: 150 };
const card = (x: number, y: number, width = 300, height = 200) => ({ x, y, width, height });

it.each([
  ['below the card', card(350, 100), { x: 300, y: 300 }],
  ['above a low card', card(350, 380), { x: 300, y: 230 }],
  ['beside a tall card', card(100, 100, 300, 500), { x: 400, y: 450 }],
  ['over a card without any room around it', card(0, 0, 1000, 600), { x: 300, y: 450 }],
])('finds the place %s', (_, box, expected) => {
  const wished = { x: box.x + box.width / 2 - size.width / 2, y: box.y + box.height };
  expect(placeClear(size, wished, area, [{ box, cost: 10 }])).toEqual(expected);
});

it('rather covers the card than its title', () => {
  const title = card(0, 440, 1000, 30);
  const obstacles = [
    { box: card(0, 0, 1000, 600), cost: 10 },
    { box: title, cost: 1e6 },
  ];
  const place = placeClear(size, { x: 300, y: 600 }, area, obstacles);
  expect(boxesOverlap({ ...place, ...size }, title)).toBe(false);
});
