const NUMBER_UNIT_MULTIPLIERS: Record<string, number> = {
  亿: 1e8,
  万: 1e4,
  千: 1e3,
  w: 1e4,
  W: 1e4,
  k: 1e3,
  K: 1e3,
};

const plainNumberText = (number: number): string =>
  Number.isFinite(number) ? String(Math.round(number * 1e6) / 1e6) : '';

/** A displayed range in plain numbers: "7.5千至1.5万元" gives "7500 - 15000". */
export const normalizeNumberRange = (text: string): string =>
  text
    .replace(/(-?\d[\d,]*(?:\.\d+)?)\s*([亿万千wWkK])/g, (_, number: string, unit: string) =>
      plainNumberText(Number(number.replaceAll(',', '')) * (NUMBER_UNIT_MULTIPLIERS[unit] ?? 1)),
    )
    .replace(/,|人民币|[¥￥元件单名]/g, '')
    .replace(/[至~～—]/g, ' - ')
    .replace(/\s+/g, ' ')
    .trim();

/** The normalized range as people read it: "1000000 - 2500000" gives "100万-250万". */
export const displayNumberRange = (range: string): string =>
  range.replace(/\d+(?:\.\d+)?/g, (number) => inUnits(Number(number))).replace(/ - /g, '-');

export const displayPriceRange = (range: string): string => displayNumberRange(range).replace(/^(?=\d)/, '¥');

function inUnits(number: number): string {
  if (number >= 1e8) return `${plainNumberText(number / 1e8)}亿`;
  return number >= 1e4 ? `${plainNumberText(number / 1e4)}万` : plainNumberText(number);
}

/** NaN when the text holds no number. */
export const firstNumberValue = (text: string): number =>
  Number(/-?\d+(?:\.\d+)?/.exec(normalizeNumberRange(text))?.[0]);

export const firstNumberText = (text: string): string => plainNumberText(firstNumberValue(text));
