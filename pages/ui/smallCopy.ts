import { scalePhoto } from './scalePhoto';

/** A picked photo as a small picture, for places that show it by an address. The file itself if it can't be scaled. */
export async function smallCopy(file: File, width = 320): Promise<Blob> {
  try {
    const picture = await scalePhoto(file, () => width);
    if (!picture) return file;
    const canvas = new OffscreenCanvas(picture.width, picture.height);
    canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
    return await canvas.convertToBlob();
  } catch {
    return file;
  }
}
