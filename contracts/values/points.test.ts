import { describe, expect, test } from 'vitest';
import {
  compactNumberText,
  compactPointText,
  exactPointsProduct,
  formatExactPoints,
  formatPointsPerSecond,
  formatVideoEstimatedPoints,
  isZeroPointValue,
  pointsLabel,
  pointsValueText,
  sumPointsExact,
} from './points';

test.each([
  [['1.5', 2, ' 0.25 '], '3.75'],
  [['0.1', '0.2'], '0.30'],
  [['1234567890123456789', '0.05'], '1234567890123456789.05'],
  [[], null],
  [['1.005'], null],
  [[1.005], null],
  [['1', '-1'], null],
  [['1e2'], null],
  [['1.'], null],
  [['1', true], null],
])('the sum of %j is %j', (amounts, total) => {
  expect(sumPointsExact(amounts)).toBe(total);
});

test.each([
  [1, 5.5, '5.5'],
  [0.35, 3, '1.05'],
  [0.125, 1, '0.12'],
  [0.135, 1, '0.14'],
  [1, 12.345678, '12.35'],
  [1, Number.NaN, null],
])('%d × %d points is %j', (a, b, product) => {
  expect(exactPointsProduct(a, b)).toBe(product);
});

describe('shown points', () => {
  test.each([
    ['12.346', '12.35', '12.35'],
    ['1.005', '1.01', '1.01'],
    ['2.00', '2', '2'],
    [100, '100', '100'],
    ['约 3 点', '3', '0'],
    [-0, '0', '0'],
    ['暂无', '0', '0'],
  ])('of %j', (value, exact, compact) => {
    expect(formatExactPoints(value)).toBe(exact);
    expect(compactPointText(value)).toBe(compact);
  });

  test.each([
    [pointsLabel(0), '0 点'],
    [pointsLabel(' '), '--'],
    [pointsValueText(' 2.50 '), '2.50'],
    [pointsValueText('1e3'), '1e3'],
    [pointsValueText('abc'), ''],
    [compactNumberText(2.25), '2.3'],
    [compactNumberText(2.04), '2'],
    [compactNumberText(1 / 0), ''],
    [formatVideoEstimatedPoints('4.2'), '5'],
    [formatPointsPerSecond(undefined), '0.00'],
    [isZeroPointValue('0.00'), true],
    [isZeroPointValue(''), false],
  ])('%j is %j', (actual, expected) => {
    expect(actual).toBe(expected);
  });
});
