import { type FormEvent, useState } from 'react';
import { Button } from '../ui/Button';
import { LabeledInputField } from '../ui/LabeledInputField';
import styles from './AssetDetails.module.css';
import { ASSET_KIND_LABELS, assetTimeLabel } from './assetWords';
import type { LocalAssetItem } from './localAssets';

export interface AssetDetailsProps {
  item: LocalAssetItem;
  onChange: (id: string, changes: { name?: string; favorite?: boolean }) => void;
  onRemove: (item: LocalAssetItem) => void;
}

/** What is known about a material, and what can be changed about the library's own copies. */
export function AssetDetails({ item, onChange, onRemove }: AssetDetailsProps) {
  const { id, favorite, filePath } = item;
  const [name, setName] = useState<string>();
  const facts = [
    ['类型', ASSET_KIND_LABELS[item.kind]],
    ['任务', item.taskId || '—'],
    ['时间', assetTimeLabel(item.createdAt)],
    ...(item.tags.length > 0 ? [['标签', item.tags.join('、')]] : []),
  ];
  const rename = (event: FormEvent) => {
    event.preventDefault();
    setName(undefined);
    if (name?.trim() && name.trim() !== item.name) onChange(id, { name: name.trim() });
  };
  return (
    <>
      <dl className={styles.facts}>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}：</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {name !== undefined && (
        <form className={styles.rename} onSubmit={rename}>
          <LabeledInputField label="名称" value={name} maxLength={80} autoFocus onChange={setName} />
          <Button type="submit" disabled={!name.trim()}>
            保存
          </Button>
        </form>
      )}
      <div className={styles.actions}>
        {filePath && (
          <>
            <Button look="quiet" size="small" onClick={() => onChange(id, { favorite: !favorite })}>
              {favorite ? '取消收藏' : '收藏'}
            </Button>
            <Button look="quiet" size="small" onClick={() => setName(item.name)}>
              重命名
            </Button>
          </>
        )}
        <Button
          look="quiet"
          size="small"
          danger
          disabled={filePath ? false : '生成任务快照暂不能在这里删除'}
          tooltip="删除资产库内副本"
          onClick={() => onRemove(item)}
        >
          删除
        </Button>
      </div>
    </>
  );
}
