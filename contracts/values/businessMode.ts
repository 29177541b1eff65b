/** The two business modes. The service calls them "domestic" and "cross". */
export type BusinessMode = 'domestic' | 'crossBorder';
export type WireBusinessMode = 'domestic' | 'cross';

const lowerText = (value: unknown): string => (typeof value === 'string' ? value.trim().toLowerCase() : '');

/** What the service is sent. Drafts and old tasks hold several spellings. */
export function wireBusinessMode(value: unknown): WireBusinessMode {
  const text = lowerText(value);
  return text === 'cross' || text === 'crossborder' || text.includes('跨境') ? 'cross' : 'domestic';
}

/** What a record of the service means; "cross_border" and "Cross Border" count too. */
export function clientBusinessMode(value: unknown): BusinessMode {
  const text = lowerText(value).replace(/[\s_-]+/g, '');
  return text === 'cross' || text === 'crossborder' || text.includes('跨境') ? 'crossBorder' : 'domestic';
}

/** For history lists: unknown modes stay unchanged, so that they match neither mode. */
export function normalizeHistoryBusinessMode<Mode>(mode: Mode): Mode | 'crossBorder' {
  return mode === 'cross' ? 'crossBorder' : mode;
}
