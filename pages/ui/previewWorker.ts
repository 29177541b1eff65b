export interface PreviewRequest {
  file: File;
  width: number;
}

/** Drawn here, since a bitmap of the file itself would lose the orientation that cameras store. */
async function preview({ file, width }: PreviewRequest): Promise<ImageBitmap | null> {
  const picture = await createImageBitmap(file, { resizeWidth: width, resizeQuality: 'medium' });
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')?.drawImage(picture, 0, 0);
  picture.close();
  return canvas.transferToImageBitmap();
}

/** Replies with the file as a picture of the given width; null when it can't be decoded. */
self.onmessage = async ({ data }: MessageEvent<PreviewRequest>) => {
  const bitmap = await preview(data).catch(() => null);
  self.postMessage(bitmap, { transfer: bitmap ? [bitmap] : [] });
};
