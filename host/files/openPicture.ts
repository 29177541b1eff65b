import sharp, { type Sharp, type SharpOptions } from 'sharp';

// Pictures are untrusted, so only these formats are read. Others, above all SVG, can load further files or addresses.
const formats = ['Png', 'Jpeg', 'Webp', 'Nsgif', 'Tiff', 'Heif'];
sharp.block({ operation: ['VipsForeignLoad'] });
sharp.unblock({ operation: formats.map((format) => `VipsForeignLoad${format}`) });

// sharp caches by path and would return stale content for a changed file.
sharp.cache(false);

/** Four times the largest collage. Guards against small files that decode to huge pictures. */
const mostPixels = 100_000_000;

/** Opens a picture, its file, or pixels with their `raw` description, for one pass. */
export function openPicture(content: Uint8Array | string, options: SharpOptions = {}): Sharp {
  return sharp(content, { limitInputPixels: mostPixels, ...options });
}
