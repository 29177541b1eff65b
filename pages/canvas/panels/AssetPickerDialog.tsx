import { Upload } from 'lucide-react';
import { useState } from 'react';
import { useSelector } from '../../base/useSelector';
import { ASSET_KIND_LABELS } from '../../library/assetLabels';
import type { LocalAssetItem } from '../../library/localAssets';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { ListEnd } from '../../ui/ListEnd';
import { Ring } from '../../ui/Ring';
import { SegmentedControl } from '../../ui/SegmentedControl';
import { StatusLine } from '../../ui/StatusLine';
import { durationText } from '../cards/durationText';
import { useEditor } from '../editor/useEditor';
import styles from './AssetPickerDialog.module.css';
import { AssetThumbnail, AssetToggle } from './AssetThumbnail';
import { assetDetails } from './assetDetails';
import { PanelMessage } from './FloatingPanel';
import { usePickerAssets } from './usePickerAssets';

const BY_KIND = {
  image: {
    title: '选择替换图片素材',
    hint: '选择或上传一张图片，将替换当前图片卡片显示的内容。',
    importType: 'image_reference',
  },
  video: {
    title: '选择替换视频素材',
    hint: '选择或上传一段视频，将替换当前视频卡片显示的内容。',
    importType: 'video_reference',
  },
};
const SOURCES = [
  { value: 'all', label: '全部资产' },
  { value: 'imported', label: '我上传的' },
  { value: 'generated', label: 'AI生成的' },
];
const KINDS = [
  { value: 'all', label: '全部' },
  { value: 'image', label: '图片' },
  { value: 'video', label: '视频' },
  { value: 'audio', label: '音频' },
];

/** The picker of the card that asked for one. */
export function NodeAssetPicker() {
  const { document, media } = useEditor();
  const nodeId = useSelector(media, (state) => state.assetPickerNodeId);
  if (!nodeId) return null;
  return (
    <AssetPickerDialog
      key={nodeId}
      kind={document.findNode(nodeId)?.type === 'video' ? 'video' : 'image'}
      onPick={(asset) => media.placeAssetIntoNode(nodeId, asset)}
      onUploadLocal={() => {
        media.closeAssetPicker();
        media.openLocalPicker(nodeId);
      }}
      onClose={media.closeAssetPicker}
    />
  );
}

interface AssetPickerDialogProps {
  kind: keyof typeof BY_KIND;
  onPick: (asset: LocalAssetItem) => void;
  onUploadLocal: () => void;
  onClose: () => void;
}

/** Chooses the item of the local library that replaces a card's media. */
function AssetPickerDialog({ kind, onPick, onUploadLocal, onClose }: AssetPickerDialogProps) {
  const { title, hint, importType } = BY_KIND[kind];
  const [filter, setFilter] = useState({
    named: '',
    source: 'all',
    kind: kind === 'video' ? 'video' : 'all',
  });
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const { items, total, hasMore, view, loading, loadMore, importing, error, importFiles } = usePickerAssets(
    filter,
    importType,
  );
  const selected = items.find(({ id }) => id === selectedId);
  const change = (part: Partial<typeof filter>) => setFilter({ ...filter, ...part });

  const footer = (
    <>
      <span className={styles.count}>{!loading && (total > 0 || !error) && `共 ${total} 个素材`}</span>
      <Button onClick={onUploadLocal}>从本机直接添加</Button>
      <Button look="strong" disabled={!selected} onClick={() => selected && onPick(selected)}>
        使用这个素材
      </Button>
    </>
  );

  return (
    <Dialog title={title} description={hint} width={840} footer={footer} onClose={onClose}>
      <div className={styles.filters}>
        <SegmentedControl
          label="素材来源"
          options={SOURCES}
          value={filter.source}
          onChange={(source) => change({ source })}
        />
        <SegmentedControl
          label="素材类型"
          options={KINDS}
          value={filter.kind}
          onChange={(kind) => change({ kind })}
        />
        <LabeledInputField
          label="搜索"
          placeholder="搜索素材"
          value={filter.named}
          onChange={(named) => change({ named })}
        />
        <Button icon={Upload} busy={importing} busyText="上传文件" onClick={importFiles}>
          上传文件
        </Button>
      </div>
      <StatusLine message={error} tone="error" className={styles.error} />
      <div key={view} className={styles.list}>
        {loading ? (
          <PanelMessage>
            <Ring />
            正在读取本地资产库…
          </PanelMessage>
        ) : items.length === 0 ? (
          !error && <PanelMessage>资产库还是空的 —— 点右上角「上传文件」加几个进来</PanelMessage>
        ) : (
          <ul className={styles.grid}>
            {items.map((item) => (
              <PickerItem
                key={item.id}
                item={item}
                selected={item === selected}
                onToggle={() => setSelectedId(item === selected ? null : item.id)}
                onPick={() => onPick(item)}
              />
            ))}
          </ul>
        )}
        {hasMore && <ListEnd key={items.length} onReach={loadMore} />}
      </div>
    </Dialog>
  );
}

function PickerItem(props: {
  item: LocalAssetItem;
  selected: boolean;
  onToggle: () => void;
  onPick: () => void;
}) {
  const { item, selected, onToggle, onPick } = props;
  const name = item.name || item.originalFileName;
  const duration = durationText(item.metadata.durationSeconds);
  return (
    <li>
      <AssetToggle title={name} aria-pressed={selected} onClick={onToggle} onDoubleClick={onPick}>
        <AssetThumbnail asset={item} alt="" fallback={ASSET_KIND_LABELS[item.kind] ?? '素材'}>
          {duration && <span className={styles.duration}>{duration}</span>}
        </AssetThumbnail>
        <span className={styles.name}>{name}</span>
        <span className={styles.details}>{assetDetails(item)}</span>
      </AssetToggle>
    </li>
  );
}
