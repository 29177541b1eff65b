/*
 * Draws small SVG tags as buffers for a picture's corner or a collage tile. Both label functions
 * derive the letter size from the picture's shorter side, never below 12, and leave the layout to
 * tag.
 */
import type { Size } from './canvasFor';
import type { PicturePlan } from './PicturePlan';

const fonts = `'Noto Sans CJK SC', 'Noto Sans SC', 'PingFang SC', 'Microsoft YaHei', sans-serif`;

const escaped = (text: string) =>
  text.replaceAll(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`).replaceAll(/\p{Cc}/gu, ' ');

/** A small tag for the corner: what was asked for, which output it is, and its size. */
export function cornerLabel({ prompt, number, width, height }: PicturePlan): Buffer {
  // Spreading cuts by code point, so a surrogate pair is never split.
  const words = [...prompt.trim()].slice(0, 12).join('');
  return tag(
    `${words || '图片'} · ${number} · ${width}×${height}`,
    Math.max(12, Math.min(width, height) / 64),
  );
}

export const tileLabel = (tile: number, { width, height }: Size): Buffer =>
  tag(String(tile), Math.max(12, Math.min(width, height) / 24));

/** White on a dark tag, with some room around it. */
function tag(text: string, size: number): Buffer {
  // A width estimate in units of the letter size: the text "12" counts 2 × 0.58 = 1.16, so its box
  // is 2.56 sizes wide.
  const letters = [...text].reduce((sum, letter) => sum + (letter.charCodeAt(0) > 0x2e80 ? 1 : 0.58), 0);
  const width = size * (letters + 1.4);
  const room = size * 0.7;
  return Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg"
  width="${Math.round(width + 2 * room)}" height="${Math.round(size * 1.9 + 2 * room)}">
<rect x="${room}" y="${room}" width="${width}" height="${size * 1.9}" rx="${size * 0.4}" fill="#1a1a19" fill-opacity=".5"/>
<text x="50%" y="${room + size * 1.3}" text-anchor="middle" font-family="${fonts}" font-size="${size}" fill="#fff">${escaped(text)}</text>
</svg>`);
}
