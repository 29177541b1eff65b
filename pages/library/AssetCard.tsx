import { memo, useRef } from 'react';
import { localDateTimeText } from '../../contracts/values/stamps';
import { Button } from '../ui/Button';
import { PictureTile } from '../ui/PictureTile';
import { Popover } from '../ui/Popover';
import { Tooltip } from '../ui/Tooltip';
import styles from './AssetCard.module.css';
import { ASSET_KIND_LABELS, ASSET_SOURCE_LABELS, assetKindIcon } from './assetLabels';
import type { LocalAssetItem } from './localAssets';

interface AssetCardProps {
  item: LocalAssetItem;
  /** Width to height of its picture. */
  ratio: number;
  /** Shows its picture large. */
  onLook: (item: LocalAssetItem) => void;
  /** Opens it with the system's own program. */
  onOpen: (item: LocalAssetItem) => void;
  onHide: (item: LocalAssetItem) => void;
  onRemove: (item: LocalAssetItem) => void;
}

/** One material, with its picture when it has one. */
export const AssetCard = memo(function AssetCard({
  item,
  ratio,
  onLook,
  onOpen,
  onHide,
  onRemove,
}: AssetCardProps) {
  const { name, kind, source } = item;
  const isPicture = kind === 'image';
  const card = useRef<HTMLElement>(null);
  return (
    <article ref={card} className={styles.card} data-one-stop>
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
          { label: '打开', onClick: () => onOpen(item) },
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
                <AssetDetails item={item} onRemove={onRemove} />
              </Popover>
            ),
          },
        ]}
      />
      <Tooltip text={name} side="bottom">
        <span className={styles.name}>{name}</span>
      </Tooltip>
      <span className={styles.source}>{ASSET_SOURCE_LABELS[source]}</span>
    </article>
  );
});

function AssetDetails({ item, onRemove }: Pick<AssetCardProps, 'item' | 'onRemove'>) {
  const facts = [
    ['类型', ASSET_KIND_LABELS[item.kind]],
    ['任务', item.taskId || '—'],
    ['时间', localDateTimeText(item.createdAt ?? '')],
    ...(item.tags.length > 0 ? [['标签', item.tags.join('、')]] : []),
  ];
  return (
    <>
      <dl>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}：</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <Button
        look="quiet"
        size="small"
        danger
        disabled={item.filePath ? false : '生成任务快照暂不能在这里删除'}
        tooltip="删除资产库内副本"
        onClick={() => onRemove(item)}
      >
        删除
      </Button>
    </>
  );
}
