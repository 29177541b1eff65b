import { useEffect, useRef } from 'react';
import { classNames } from './classNames';
import styles from './FilePreviewImage.module.css';

/** Large photos are decoded one at a time; many at once would block the page for seconds. */
let lastDrawing: Promise<void> = Promise.resolve();

/** A preview of a local image file, cropped to its box. A file that can't be decoded stays blank. */
export function FilePreviewImage({ file, alt, className }: { file: File; alt: string; className?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isWanted = true;
    const draw = async () => {
      const place = canvas.current;
      if (!isWanted || !place) return;
      // A wide picture is cropped at the sides, so it needs more than the box's width.
      const resizeWidth = Math.ceil(place.clientWidth * devicePixelRatio * 2) || 320;
      const picture = await createImageBitmap(file, { resizeWidth, resizeQuality: 'medium' });
      if (!isWanted) return picture.close();
      Object.assign(place, { width: picture.width, height: picture.height });
      // Drawn, since a transferred bitmap loses the orientation that cameras store.
      place.getContext('2d')?.drawImage(picture, 0, 0);
      picture.close();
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
