import type { LucideIcon } from 'lucide-react';
import { ImageOff } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { classNames } from './classNames';
import edge from './edged.module.css';
import { removeIfTooLarge } from './isTooLarge';
import styles from './Picture.module.css';
import { SizedImage } from './SizedImage';
import { scaledPreviews } from './scaledPreviews';
import { useBrokenPicture } from './useBrokenPicture';

interface PictureProps {
  /** Without it, only the background and the icon are shown. */
  src?: string;
  /** The same picture for high-density screens. */
  srcSet?: string;
  /** Empty if a text beside the picture names it. */
  alt: string;
  /** Shown for things without a picture, such as a text or a sound. */
  icon?: LucideIcon;
  /** The aspect ratio, such as "3 / 4". Without it the picture fills its container. */
  ratio?: string;
  /** Shows the whole picture on white, for white-background shots. */
  whole?: boolean;
  /** For long lists: loads the picture near the viewport, scaled to its displayed size. */
  lazy?: boolean;
  /** The displayed width in pixels, where it never changes: loads a scaled picture before the page is laid out. */
  width?: number;
  /** Decodes synchronously, so that a small local picture appears together with the rest of the page. */
  atOnce?: boolean;
  className?: string;
  /** Overlays: tags, bars and marks. */
  children?: ReactNode;
}

/** A picture with a background and a thin inner edge, which keeps white shots visible on white. */
export function Picture({
  src,
  srcSet,
  alt,
  icon: Icon,
  ratio,
  whole = false,
  lazy = false,
  width,
  atOnce = false,
  className,
  children,
}: PictureProps) {
  const [broken, setBroken] = useBrokenPicture();
  const [first] = useState(src);
  const Stand = src && src === broken ? ImageOff : Icon;
  const scaled = (lazy || width) && src ? scaledPreviews(src) : undefined;
  return (
    <div
      className={classNames(edge.edged, styles.picture, whole && styles.whole, className)}
      style={{ aspectRatio: ratio }}
    >
      {src && src !== broken ? (
        <SizedImage
          src={src}
          srcSet={srcSet ?? scaled}
          sizes={scaled && (width ? `${width}px` : 'auto')}
          alt={alt}
          loading={lazy ? 'lazy' : 'eager'}
          // With "async", a picture that replaces another would be blank until it is decoded.
          decoding={atOnce ? 'sync' : src === first ? 'async' : 'auto'}
          draggable={false}
          onError={() => setBroken(src)}
          onLoad={({ currentTarget }) => void removeIfTooLarge(currentTarget, () => setBroken(src))}
        />
      ) : (
        Stand && (
          <Stand className={styles.stand} aria-label={alt || undefined} aria-hidden={!alt || undefined} />
        )
      )}
      {children}
    </div>
  );
}
