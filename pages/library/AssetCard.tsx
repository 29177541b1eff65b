import { Star } from 'lucide-react';
import { memo, useRef } from 'react';
import { PictureTile } from '../ui/PictureTile';
import { Popover } from '../ui/Popover';
import { Tooltip } from '../ui/Tooltip';
import styles from './AssetCard.module.css';
import { AssetDetails, type AssetDetailsProps } from './AssetDetails';
import { ASSET_SOURCE_LABELS, assetKindIcon } from './assetWords';
import { type LocalAssetItem, openAsset } from './localAssets';

interface AssetCardProps extends AssetDetailsProps {
  /** Width to height of its picture. */
  ratio: number;
  /** Shows its picture large. */
  onLook: (item: LocalAssetItem) => void;
  onHide: (item: LocalAssetItem) => void;
}

/** One material, with its picture when it has one. */
export const AssetCard = memo(function AssetCard({ ratio, onLook, onHide, ...details }: AssetCardProps) {
  const { item } = details;
  const { name, kind, source } = item;
  const isPicture = kind === 'image';
  const card = useRef<HTMLElement>(null);
  return (
    <article ref={card} className={styles.card}>
      <PictureTile
        src={isPicture ? item.thumbnailUrl : undefined}
        alt={isPicture ? name : ''}
        icon={assetKindIcon(kind)}
        ratio={String(ratio)}
        onOpen={isPicture ? () => onLook(item) : undefined}
        onDismiss={() => onHide(item)}
        dismissLabel={`关闭资产卡片：${name}`}
        dismissTip="只从当前界面隐藏，可恢复"
        actions={[
          { label: '打开', onClick: () => void openAsset(item).catch(() => {}) },
          {
            label: '详情',
            around: (button) => (
              <Popover
                trigger={button}
                label={`${name} 的详情`}
                anchor={card}
                align="center"
                className={styles.details}
              >
                <AssetDetails {...details} />
              </Popover>
            ),
          },
        ]}
      />
      <Tooltip text={name} side="bottom">
        <span className={styles.name}>
          {item.favorite && <Star className={styles.star} aria-label="已收藏" />}
          {name}
        </span>
      </Tooltip>
      <span className={styles.source}>{ASSET_SOURCE_LABELS[source]}</span>
    </article>
  );
});
