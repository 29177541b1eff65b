import { Check } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import type { LocalAssetItem } from '../../library/localAssets';
import { Picture } from '../../ui/Picture';
import styles from './AssetThumbnail.module.css';

export const assetThumbnailUrl = (asset: LocalAssetItem): string =>
  asset.thumbnailUrl || asset.previewUrl || asset.url;

interface AssetThumbnailProps {
  asset: LocalAssetItem;
  alt: string;
  /** Shown for an asset that has no picture or video. */
  fallback: string;
  children?: ReactNode;
}

/** A square preview of a library asset. */
export function AssetThumbnail({ asset, alt, fallback, children }: AssetThumbnailProps) {
  const url = assetThumbnailUrl(asset);
  const kind = url && asset.kind;
  return (
    <Picture src={kind === 'image' ? url : undefined} alt={alt} ratio="1" lazy>
      {kind === 'video' && <video className={styles.video} src={url} muted preload="metadata" />}
      {kind !== 'video' && kind !== 'image' && fallback}
      {children}
    </Picture>
  );
}

/** A button around a thumbnail, marked while `aria-pressed`. */
export function AssetToggle({ children, ...button }: ComponentProps<'button'>) {
  return (
    <button type="button" {...button} className={styles.toggle}>
      {children}
      <Check className={styles.mark} aria-hidden />
    </button>
  );
}
