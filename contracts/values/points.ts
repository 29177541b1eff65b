import Big from 'big.js';
import { contentFieldText } from './fieldText';

/**
 * Points are decimal amounts that the service quotes and charges. They are read, added and rounded as
 * decimals: floating-point sums would show, and confirm, amounts that nobody is charged.
 */

const DECIMAL = /^-?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d{1,3})?$/i;

/** Pictures and videos are paid for with points of their own. */
export type Wallet = 'image' | 'video';

function wholeDecimal(value: unknown): Big | null {
  const text = contentFieldText(value);
  return DECIMAL.test(text) ? new Big(text) : null;
}

/** Also finds the number in a text such as "约 12 点". */
function decimalWithin(value: unknown): Big | null {
  const whole = wholeDecimal(value);
  if (whole) return whole;
  const found = /-?\d+(?:\.\d+)?/.exec(contentFieldText(value));
  return found ? new Big(found[0]) : null;
}

/** At most two decimals, without trailing zeros. */
const shortText = (points: Big): string => points.round(2).toFixed();

/** Input methods may type full-width digits. */
export const typedPoints = (text: string): string => text.normalize('NFKC').trim();

export function hasPointValue(value: unknown): boolean {
  return contentFieldText(value) !== '';
}

export function pointValueOrFallback(value: unknown, fallback: string): string {
  return contentFieldText(value) || fallback;
}

export function parsePointNumber(value: unknown): number | null {
  return decimalWithin(value)?.toNumber() ?? null;
}

/** An explicit zero; a missing value is not zero. */
export function isZeroPointValue(value: unknown): boolean {
  return decimalWithin(value)?.eq(0) ?? false;
}

export function formatExactPoints(value: unknown): string {
  return shortText(decimalWithin(value) ?? new Big(0));
}

/** Like `formatExactPoints`, for values that are a number as a whole; a number inside a text doesn't count. */
export function compactPointText(value: unknown): string {
  return shortText(wholeDecimal(value) ?? new Big(0));
}

export function formatVideoEstimatedPoints(value: unknown): string {
  return (decimalWithin(value) ?? new Big(0)).round(0, Big.roundUp).toFixed();
}

/** @public */
export function formatPointsPerSecond(value: unknown): string {
  return (decimalWithin(value) ?? new Big(0)).toFixed(2);
}

export function pointsLabel(value: unknown): string {
  return hasPointValue(value) ? `${formatExactPoints(value)} 点` : '--';
}

/** The amount as it was given, or an empty text when it is no number. */
export function pointsValueText(value: unknown): string {
  return wholeDecimal(value) ? contentFieldText(value) : '';
}

/** At most one decimal: for figures derived from an amount, such as the points per picture. */
export function compactNumberText(value: number): string {
  return Number.isFinite(value) ? new Big(value).round(1).toFixed() : '';
}

/**
 * The exact total of several quotes, with two decimals. Null when there is none or one of them is not a plain
 * amount with at most two decimals: such a set has no price, and nothing may be submitted for it.
 */
export function sumPointsExact(amounts: readonly unknown[]): string | null {
  const texts = amounts.map(contentFieldText);
  if (texts.length === 0 || !texts.every((text) => /^\d+(?:\.\d{1,2})?$/.test(text))) return null;
  return texts.reduce((total, text) => total.plus(text), new Big(0)).toFixed(2);
}

/** The exact product, such as a price per second times seconds; null unless both are amounts. */
export function exactPointsProduct(a: number, b: number): string | null {
  if (![a, b].every((factor) => Number.isFinite(factor) && factor >= 0)) return null;
  return new Big(a).times(b).round(2, Big.roundHalfEven).toFixed();
}
