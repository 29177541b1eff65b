import { ChevronRight, Eye, FolderInput, FolderOpen, RefreshCw, SearchX } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../ui/Button';
import { ConfirmDialog } from '../ui/ConfirmDialog';
import { EmptyState } from '../ui/EmptyState';
import { ImagePreviewDialog } from '../ui/ImagePreviewDialog';
import { LabeledInputField } from '../ui/LabeledInputField';
import { LabeledSelectField } from '../ui/LabeledSelectField';
import { Page } from '../ui/Page';
import { PageHeader } from '../ui/PageHeader';
import { PictureWall } from '../ui/PictureWall';
import { Popover } from '../ui/Popover';
import { Ring } from '../ui/Ring';
import { StatusLine } from '../ui/StatusLine';
import { useHandler } from '../ui/useHandler';
import { AssetCard } from './AssetCard';
import styles from './AssetLibraryPage.module.css';
import { ASSET_KIND_LABELS, ASSET_SOURCE_LABELS } from './assetLabels';
import type { LocalAssetItem } from './localAssets';
import { useAssetLibrary } from './useAssetLibrary';

/** Everything that can be used again: the files of this computer's library, and the account's results. */
export function AssetLibraryPage() {
  const library = useAssetLibrary();
  const { assets, filter, changeFilter, root, loading } = library;
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set());
  const [pendingDelete, setPendingDelete] = useState<LocalAssetItem>();
  const hide = useHandler(({ id }: LocalAssetItem) => setHidden(new Set(hidden).add(id)));
  const open = useHandler(library.open);
  const shown = hidden.size > 0 ? assets.filter(({ id }) => !hidden.has(id)) : assets;
  /** The pictures in the viewer, and the one that is open. */
  const [album, setAlbum] = useState<{ pictures: LocalAssetItem[]; index: number }>();
  const look = useHandler((item: LocalAssetItem) => {
    const pictures = shown.filter(({ kind }) => kind === 'image');
    setAlbum({ pictures, index: pictures.indexOf(item) });
  });

  return (
    <Page className={styles.page}>
      <PageHeader title="资产库">
        <div className={styles.search}>
          <LabeledInputField
            label="搜索"
            aria-label="搜索资产"
            placeholder="名称、任务 ID、标签"
            value={filter.search}
            onChange={(search) => changeFilter({ search })}
          />
        </div>
        <Choice
          label="类型"
          name="资产类型"
          labels={ASSET_KIND_LABELS}
          value={filter.kind}
          onChange={(kind) => changeFilter({ kind })}
        />
        <Choice
          label="来源"
          name="资产来源"
          labels={ASSET_SOURCE_LABELS}
          value={filter.source}
          onChange={(source) => changeFilter({ source })}
        />
        <Button look="strong" icon={FolderInput} busy={library.importing} onClick={library.importAssets}>
          导入资产
        </Button>
        <Button icon={RefreshCw} busy={loading} onClick={library.refresh}>
          刷新
        </Button>
      </PageHeader>
      <StatusLine message={library.error} tone="error" className={styles.error} />
      <StatusLine message={library.notice} tone="warning" className={styles.error} />
      <div className={styles.count}>
        <b>资产{library.total !== undefined && ` · ${library.total} 项`}</b>
        {root && (
          <Popover
            label="存储目录"
            className={styles.root}
            trigger={
              <Button look="quiet" size="small" icon={ChevronRight}>
                存储目录
              </Button>
            }
          >
            {root}
          </Popover>
        )}
        {hidden.size > 0 && (
          <Button look="quiet" size="small" icon={Eye} onClick={() => setHidden(new Set())}>
            恢复查看 {hidden.size} 项已关闭卡片
          </Button>
        )}
      </div>
      {shown.length > 0 ? (
        <PictureWall
          label="资产"
          items={shown}
          keyOf={({ id }) => id}
          ratioOf={(item) => (item.kind === 'image' ? undefined : 4 / 3)}
          captionHeight={46}
          columnWidth={180}
          maxColumns={6}
          view={library.view}
          onNearEnd={library.loadMore}
        >
          {(item, ratio) => (
            <AssetCard
              item={item}
              ratio={ratio}
              onLook={look}
              onOpen={open}
              onHide={hide}
              onRemove={setPendingDelete}
            />
          )}
        </PictureWall>
      ) : loading ? (
        <p className={styles.loading} role="status">
          <Ring />
          正在读取本地资产
        </p>
      ) : assets.length > 0 ? (
        <EmptyState alone icon={Eye} title="当前资产均已关闭" text="点击上方“恢复查看”重新显示卡片。" />
      ) : library.total === undefined ? null : library.isFiltered ? (
        <EmptyState
          alone
          icon={SearchX}
          title="暂无可展示资产"
          text="没有资产符合当前的搜索和筛选。"
          action={<Button onClick={library.showAll}>显示全部资产</Button>}
        />
      ) : (
        <EmptyState
          alone
          icon={FolderOpen}
          title="暂无可展示资产"
          text="点击“导入资产”添加本地素材；生成任务完成后，可见结果也会显示在这里；模特换姿的结果在历史记录中查看。"
        />
      )}
      {album && (
        <ImagePreviewDialog
          label="资产预览"
          title={album.pictures[album.index]?.name ?? ''}
          images={album.pictures.map(({ url }) => url)}
          index={album.index}
          imageText={(at) => album.pictures[at]?.name ?? ''}
          onIndexChange={(index) => setAlbum({ ...album, index })}
          onClose={() => setAlbum(undefined)}
        />
      )}
      {pendingDelete && (
        <ConfirmDialog
          title={`确定从资产库删除「${pendingDelete.name}」吗？`}
          description="这只会删除资产库内的副本。"
          confirmLabel="确认删除"
          danger
          onCancel={() => setPendingDelete(undefined)}
          onConfirm={() => {
            setPendingDelete(undefined);
            void library.removeAsset(pendingDelete);
          }}
        />
      )}
    </Page>
  );
}

interface ChoiceProps {
  label: string;
  /** For screen readers. */
  name: string;
  labels: Readonly<Record<string, string>>;
  value: string;
  onChange: (value: string) => void;
}

function Choice({ label, name, labels, value, onChange }: ChoiceProps) {
  return (
    <div className={styles.choice}>
      <LabeledSelectField
        label={label}
        aria-label={name}
        options={Object.entries(labels).map(([value, label]) => ({ value, label }))}
        value={value}
        onChange={onChange}
      />
    </div>
  );
}
