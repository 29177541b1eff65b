import sharp, { type Sharp, type SharpOptions } from 'sharp';

// Pictures come from outside. Only these formats are ever read; the others, SVG above all, can name further files
// or addresses to be loaded.
const formats = ['Png', 'Jpeg', 'Webp', 'Nsgif', 'Tiff', 'Heif'];
sharp.block({ operation: ['VipsForeignLoad'] });
sharp.unblock({ operation: formats.map((format) => `VipsForeignLoad${format}`) });

// Nothing is read twice, and what was read would be remembered by its path, whatever the file holds by now.
sharp.cache(false);

/** Four times the largest collage. A small file can claim to be a picture that fills the memory. */
const mostPixels = 100_000_000;

/** Opens a picture, its file, or pixels with their `raw` description, for one pass. */
export function openPicture(content: Uint8Array | string, options: SharpOptions = {}): Sharp {
  return sharp(content, { limitInputPixels: mostPixels, ...options });
}
