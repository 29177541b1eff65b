import { expect, test } from 'vitest';
import { ColumnLayout } from './ColumnLayout';

test('cards fill columns row by row, and a new height moves only what is below it', () => {
  const layout = new ColumnLayout([100, 50, 80, 40, 60], 2, 10);
  const tops = () => [0, 1, 2, 3, 4].map(layout.top);
  expect(tops()).toEqual([0, 0, 110, 60, 200]);
  expect(layout.height).toBe(260);
  layout.resize(0, 20);
  expect(tops()).toEqual([0, 0, 30, 60, 120]);
  // A card that only touches the range is outside it.
  expect(layout.within(50, 120)).toEqual([2, 3]);
  expect(layout.within(110, 121)).toEqual([4]);
  expect(layout.within(500, 900)).toEqual([]);
  expect(new ColumnLayout([], 3, 10).height).toBe(0);
  expect(new ColumnLayout([7], 3, 10).within(0, 9)).toEqual([0]);
});
