import { useEffect, useRef } from 'react';
import styles from './FilePreviewImage.module.css';
import { scalePhoto } from './scalePhoto';

/** A preview of a local image file, cropped to its box. A file that can't be decoded stays blank. */
export function FilePreviewImage({ file, alt }: { file: File; alt: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isWanted = true;
    const draw = async () => {
      const picture = await scalePhoto(file, () => {
        const place = canvas.current;
        // A wide picture is cropped at the sides, so it needs more than the box's width.
        return isWanted && place ? Math.ceil(place.clientWidth * devicePixelRatio * 2) || 320 : 0;
      });
      const place = canvas.current;
      if (picture && place && isWanted) {
        Object.assign(place, { width: picture.width, height: picture.height });
        place.getContext('2d')?.drawImage(picture, 0, 0);
      }
      picture?.close();
    };
    draw().catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [file]);
  return (
    <canvas
      ref={canvas}
      className={styles.image}
      role={alt ? 'img' : undefined}
      aria-label={alt || undefined}
      aria-hidden={!alt || undefined}
    />
  );
}
