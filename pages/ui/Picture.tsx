import type { LucideIcon } from 'lucide-react';
import { ImageOff } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { scaledPreviews } from '../../contracts/values/scaledPreviews';
import { classNames } from './classNames';
import edge from './edged.module.css';
import styles from './Picture.module.css';

interface PictureProps {
  /** Without an address the mat shows, with the icon when there is one. */
  src?: string;
  /** Empty for a picture that a text beside it names. */
  alt: string;
  /** Stands in for what has no picture, such as a text or a sound. */
  icon?: LucideIcon;
  /** Width to height, such as "3 / 4". Without one the picture fills its place. */
  ratio?: string;
  /** White-background shots are shown whole on white. */
  whole?: boolean;
  /** One of many: fetched when it comes near, and no larger than it is shown. */
  lazy?: boolean;
  /** Drawn together with all around it, not a moment later: for a small one that is there already. */
  atOnce?: boolean;
  className?: string;
  /** What lies on the picture: tags, bars, marks. */
  children?: ReactNode;
}

/** A picture on its mat, with a thin edge so that white shots end somewhere. */
export function Picture({
  src,
  alt,
  icon: Icon,
  ratio,
  whole = false,
  lazy = false,
  atOnce = false,
  className,
  children,
}: PictureProps) {
  const [broken, setBroken] = useState('');
  const [first] = useState(src);
  const Stand = src && src === broken ? ImageOff : Icon;
  const scaled = lazy && src ? scaledPreviews(src) : undefined;
  return (
    <div
      className={classNames(edge.edged, styles.picture, whole && styles.whole, className)}
      style={{ aspectRatio: ratio }}
    >
      {src && src !== broken ? (
        <img
          src={src}
          srcSet={scaled}
          sizes={scaled && 'auto'}
          alt={alt}
          loading={lazy ? 'lazy' : 'eager'}
          // With "async", a picture that replaces another would leave the place blank until it is decoded.
          decoding={atOnce ? 'sync' : src === first ? 'async' : 'auto'}
          draggable={false}
          onError={() => setBroken(src)}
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
