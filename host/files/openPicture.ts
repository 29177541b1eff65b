import { createRequire } from 'node:module';
import type sharp from 'sharp';
import type { Sharp, SharpOptions } from 'sharp';

let library: typeof sharp | undefined;

/** Loaded with the first picture: it is large, and the client should start at once. */
function loadLibrary(): typeof sharp {
  const loaded: typeof sharp = createRequire(import.meta.url)('sharp');
  // Pictures are untrusted, so only these formats are read. Others, above all SVG, can load further files or addresses.
  const formats = ['Png', 'Jpeg', 'Webp', 'Nsgif', 'Tiff', 'Heif'];
  loaded.block({ operation: ['VipsForeignLoad'] });
  loaded.unblock({ operation: formats.map((format) => `VipsForeignLoad${format}`) });

  // sharp caches by path and would return stale content for a changed file.
  loaded.cache(false);
  return loaded;
}

/** Four times the largest collage. Guards against small files that decode to huge pictures. */
const mostPixels = 100_000_000;

/** Opens a picture, its file, or pixels with their `raw` description, for one pass. */
export function openPicture(content: Uint8Array | string, options: SharpOptions = {}): Sharp {
  library ??= loadLibrary();
  return library(content, { limitInputPixels: mostPixels, ...options });
}
