import { UserRefusal } from '../../../contracts/errors/customerMessage';
import { type FaceBox, isValidFaceBox } from './faceBoxes';

type Surface = OffscreenCanvasRenderingContext2D;

function createSurface(width: number, height: number): Surface {
  const surface = new OffscreenCanvas(width, height).getContext('2d');
  if (!surface) throw new UserRefusal('本机暂时无法处理底图');
  return surface;
}

/** Shrinks the region with smoothing and enlarges it again without. */
function pixelate(surface: Surface, { x, y, w, h }: FaceBox): void {
  const { canvas } = surface;
  const left = Math.floor(x * canvas.width);
  const top = Math.floor(y * canvas.height);
  const width = Math.min(canvas.width, Math.ceil((x + w) * canvas.width)) - left;
  const height = Math.min(canvas.height, Math.ceil((y + h) * canvas.height)) - top;
  const cell = Math.max(3, width / 8, height / 10);
  const columns = Math.max(1, Math.round(width / cell));
  const rows = Math.max(1, Math.round(height / cell));
  const scratch = createSurface(columns, rows);
  scratch.imageSmoothingQuality = 'high';
  scratch.drawImage(canvas, left, top, width, height, 0, 0, columns, rows);
  surface.drawImage(scratch.canvas, 0, 0, columns, rows, left, top, width, height);
}

/** A JPEG copy of the picture, on white, with every box pixelated. */
export async function mosaicFaces(file: File, boxes: readonly FaceBox[]): Promise<File> {
  if (boxes.length === 0 || !boxes.every(isValidFaceBox))
    throw new UserRefusal('请先在底图上框出需要打码的脸部');
  const bitmap = await createImageBitmap(file);
  try {
    const surface = createSurface(bitmap.width, bitmap.height);
    surface.fillStyle = '#fff';
    surface.fillRect(0, 0, bitmap.width, bitmap.height);
    surface.drawImage(bitmap, 0, 0);
    surface.imageSmoothingEnabled = false;
    for (const box of boxes) pixelate(surface, box);
    const jpeg = await surface.canvas.convertToBlob({ type: 'image/jpeg', quality: 0.94 }).catch(() => {
      throw new UserRefusal('无法导出打码底图');
    });
    return new File([jpeg], `${file.name.replace(/\.[^.]+$/, '')}-已打码.jpg`, { type: jpeg.type });
  } finally {
    bitmap.close();
  }
}
