import type { Tier } from '../state/Prices';

export interface Size {
  width: number;
  height: number;
}

const sides: Record<Tier, number> = { '1K': 1024, '2K': 2048, '4K': 2880 };

/** The pixel size that the older models give a ratio at each tier, where it isn't worked out. */
const fixedSizes: Record<string, Record<Tier, string>> = {
  '3:4': { '1K': '768x1024', '2K': '1536x2048', '4K': '2448x3264' },
  '4:3': { '1K': '1024x768', '2K': '2048x1536', '4K': '3264x2448' },
};

export function parseSize(text: string): Size | null {
  const [, width, height] = /^(\d{2,5})\s*[xX×*]\s*(\d{2,5})$/.exec(text.trim()) ?? [];
  return width && height ? { width: Number(width), height: Number(height) } : null;
}

/** The tier that a pixel size belongs to, by its area. */
export function tierOfSize({ width, height }: Size): Tier {
  const area = width * height;
  if (area < 2_000_000) return '1K';
  return area < 6_000_000 ? '2K' : '4K';
}

/** The canvas of an older model: other ratios keep the tier's area, and `auto` is square. */
export function canvasFor(ratio: string, tier: Tier): Size {
  const fixed = parseSize(fixedSizes[ratio]?.[tier] ?? '');
  if (fixed) return fixed;
  const [across = 1, down = 1] = ratio.split(':').map(Number);
  const share = across > 0 && down > 0 ? across / down : 1;
  const even = (length: number) => Math.round(length / 16) * 16;
  return { width: even(sides[tier] * Math.sqrt(share)), height: even(sides[tier] / Math.sqrt(share)) };
}
