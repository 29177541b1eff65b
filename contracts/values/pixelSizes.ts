/** Pixel sizes are texts such as "2048x1152", width first. Tiers are "1K", "2K" and "4K". */
export type SizeTier = '1K' | '2K' | '4K';

export const isSizeTier = (value: unknown): value is SizeTier =>
  value === '1K' || value === '2K' || value === '4K';

export interface PixelSize {
  width: number;
  height: number;
}

const SQUARE: Readonly<Record<SizeTier, string>> = {
  '1K': '1024x1024',
  '2K': '2048x2048',
  '4K': '2880x2880',
};

const SIZES: ReadonlyMap<string, Readonly<Record<SizeTier, string>>> = new Map([
  ['1:1', SQUARE],
  ['3:4', { '1K': '768x1024', '2K': '1536x2048', '4K': '2448x3264' }],
  ['4:3', { '1K': '1024x768', '2K': '2048x1536', '4K': '3264x2448' }],
  ['9:16', { '1K': '720x1280', '2K': '1152x2048', '4K': '2160x3840' }],
  ['16:9', { '1K': '1280x720', '2K': '2048x1152', '4K': '3840x2160' }],
]);

/** The older "2K" sizes of `image_gpt`, which stored drafts may still name. */
export const legacyGpt2KSizes = { '1:1': '2048x2048', '3:4': '1536x2048', '9:16': '1152x2048' } as const;

const LONGEST_EDGE: Readonly<Record<SizeTier, number>> = { '1K': 1024, '2K': 2048, '4K': 3840 };
const MAX_PIXELS_4K = 3840 * 2160;

const compact = (text: string): string => text.replace(/\s+/g, '');

/** Any text that names no tier counts as 4K. */
function tierNamedIn(text: string): SizeTier {
  const name = compact(text).toUpperCase();
  if (name.includes('1K')) return '1K';
  return name.includes('2K') ? '2K' : '4K';
}

/** The size of a single picture. Ratios outside the table get the square: see `imageSizeForRatio`. */
export function tierPixelSize(ratio: string, tier = '4K'): string {
  return (SIZES.get(compact(ratio)) ?? SQUARE)[tierNamedIn(tier)];
}

/**
 * The size of a single picture for any ratio up to 3:1, computed where the table has none; an empty text
 * for other ratios.
 */
export function imageSizeForRatio(tier: string, ratio: string): string {
  const size = tierNamedIn(tier);
  const known = SIZES.get(compact(ratio));
  if (known) return known[size];
  const parts = /^([1-9]\d{0,2}):([1-9]\d{0,2})$/.exec(compact(ratio));
  if (!parts) return '';
  const [width, height] = [Number(parts[1]), Number(parts[2])];
  if (Math.max(width, height) > 3 * Math.min(width, height)) return '';
  const byEdge = LONGEST_EDGE[size] / Math.max(width, height);
  const byArea = size === '4K' ? Math.sqrt(MAX_PIXELS_4K / (width * height)) : byEdge;
  const scale = Math.max(1, Math.floor(Math.min(byEdge, byArea)));
  return `${width * scale}x${height * scale}`;
}

/** The size in its one written form, or an empty text: sides have three or four digits. */
export function normalizePixelSize(value: unknown): string {
  const size = typeof value === 'string' ? /^(\d{3,4})x(\d{3,4})$/i.exec(value.trim()) : null;
  const [width, height] = [Number(size?.[1]), Number(size?.[2])];
  return width > 0 && height > 0 ? `${width}x${height}` : '';
}

/** The tier a pixel size belongs to, by its longer side, or the tier that a text names. */
export function sizeTierOf(sizeOrTier = '4K'): SizeTier {
  const size = parsePixelSize(normalizePixelSize(sizeOrTier));
  if (size) {
    const edge = Math.max(size.width, size.height);
    if (edge >= 3072) return '4K';
    return edge >= 1536 ? '2K' : '1K';
  }
  // A text with several tiers counts as the largest of them here, unlike in `tierNamedIn`.
  const name = compact(sizeOrTier).toUpperCase();
  return (['4K', '2K', '1K'] as const).find((tier) => name.includes(tier)) ?? '4K';
}

export function parsePixelSize(text: string): PixelSize | null {
  const size = /^(\d+)x(\d+)$/i.exec(text);
  const [width, height] = [Number(size?.[1]), Number(size?.[2])];
  return width > 0 && height > 0 ? { width, height } : null;
}

/** The longest edge, in pixels, that a tier or an explicit size allows. */
export function imageResolutionMaxEdge(tierOrSize: string): number {
  const size = parsePixelSize(compact(tierOrSize));
  if (size) return Math.max(size.width, size.height);
  return { '1K': 1024, '2K': 2048, '4K': 4096 }[tierNamedIn(tierOrSize)];
}

/** "2048x1536" and "2048*1536" give "4:3"; an empty text for anything that is no size. */
export function aspectRatioFromOutputSize(text: string): string {
  const size = parsePixelSize(text.replace('*', 'x'));
  if (!size) return '';
  let [divisor, rest] = [size.width, size.height];
  while (rest > 0) [divisor, rest] = [rest, divisor % rest];
  return `${size.width / divisor}:${size.height / divisor}`;
}

/**
 * The fixed output size of white-background pictures.
 * @public
 */
export const whiteFactoryOutputSize = '2048x2048';
export const whiteFactoryDisplaySize = '标准清晰度';
