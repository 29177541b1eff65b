import { useEffect, useRef } from 'react';
import { classNames } from './classNames';
import styles from './FilePreviewImage.module.css';

/** Photos of twenty megapixels take seconds when many are drawn at once; one after the other, nothing waits. */
let lastDrawing: Promise<void> = Promise.resolve();

/** Shows a picked picture before it is uploaded. It fills its box and is cut to it; what can't be shown stays blank. */
export function FilePreviewImage({ file, alt, className }: { file: File; alt: string; className?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isWanted = true;
    const draw = async () => {
      const place = canvas.current;
      if (!isWanted || !place) return;
      // Wide pictures are cut at their sides, and need more than the width of the box.
      const resizeWidth = Math.ceil(place.clientWidth * devicePixelRatio * 2) || 320;
      const picture = await createImageBitmap(file, { resizeWidth, resizeQuality: 'medium' });
      if (!isWanted) return picture.close();
      Object.assign(place, { width: picture.width, height: picture.height });
      place.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
    };
    lastDrawing = lastDrawing.then(draw).catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [file]);
  return (
    <canvas
      ref={canvas}
      className={classNames(styles.image, className)}
      role={alt ? 'img' : undefined}
      aria-label={alt || undefined}
      aria-hidden={!alt || undefined}
    />
  );
}
