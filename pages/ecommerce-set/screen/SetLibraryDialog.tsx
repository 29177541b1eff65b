import { ImageIcon } from 'lucide-react';
import { useState } from 'react';
import { MAX_SET_REFERENCES } from '../../../contracts/ecommerce-set/setReferences';
import { useSelector } from '../../base/useSelector';
import { ASSET_SOURCE_LABELS } from '../../library/assetLabels';
import type { LocalAssetItem } from '../../library/localAssets';
import { useAssetLibrary } from '../../library/useAssetLibrary';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { Picture } from '../../ui/Picture';
import { PictureWall } from '../../ui/PictureWall';
import { addLibraryReferences } from '../form/referenceActions';
import { libraryFileAddress } from '../form/uploadReferences';
import type { SetDesigner } from '../state/SetDesigner';
import { Note } from './Note';
import styles from './SetLibraryDialog.module.css';

/** What the name doesn't say. */
const captionOf = ({ name, originalFileName, source }: LocalAssetItem): string =>
  originalFileName && originalFileName !== name ? originalFileName : (ASSET_SOURCE_LABELS[source] ?? source);

export function SetLibraryDialog({ designer, onClose }: { designer: SetDesigner; onClose: () => void }) {
  const library = useAssetLibrary('image');
  const { references, isUploading } = useSelector(designer.store, ({ references, isUploading }) => ({
    references,
    isUploading,
  }));
  // Whole assets, since a search replaces the loaded pages.
  const [selected, setSelected] = useState<readonly LocalAssetItem[]>([]);
  const [notice, setNotice] = useState('');

  const isSelected = (asset: LocalAssetItem) => selected.some(({ id }) => id === asset.id);
  const toggleLibraryPick = (asset: LocalAssetItem) => {
    const others = selected.filter(({ id }) => id !== asset.id);
    const isNew = others.length === selected.length;
    if (isNew && references.length + others.length >= MAX_SET_REFERENCES) {
      return setNotice('最多 5 张图片，请先取消一张已选图片或删除当前素材');
    }
    setSelected(isNew ? [...others, asset] : others);
    setNotice('');
  };
  const add = async () => {
    setNotice('');
    const failure = await addLibraryReferences(designer, selected);
    if (failure) setNotice(failure);
    else onClose();
  };

  const footer = (
    <>
      <div className={styles.summary} role="status">
        <Note>{`已选择 ${selected.length} 张 · 当前素材 ${references.length}/5 张`}</Note>
        <Note tone="error">{notice || library.error}</Note>
      </div>
      <Button
        look="strong"
        disabled={selected.length === 0}
        busy={isUploading}
        busyText="正在上传"
        onClick={add}
      >
        添加所选 {selected.length} 张
      </Button>
    </>
  );
  return (
    <Dialog
      label="选择套图资产"
      title="从资产库选择图片"
      description="可连续选择多张；已有商品图时，新选图片作为参考图。"
      closeLabel="关闭资产选择"
      width={720}
      footer={footer}
      holdsInput={selected.length > 0}
      onClose={onClose}
    >
      <LabeledInputField
        label="搜索"
        placeholder="搜索资产库图片"
        value={library.filter.search}
        onChange={(search) => library.changeFilter({ search })}
      />
      <div className={styles.assets}>
        {library.assets.length === 0 ? (
          <p className={styles.none}>
            {library.loading ? '正在读取资产库' : !library.error && '资产库暂无可选图片'}
          </p>
        ) : (
          <PictureWall
            label="资产库图片"
            items={library.assets}
            keyOf={({ id }) => id}
            ratioOf={() => 1}
            captionHeight={42}
            columnWidth={112}
            maxColumns={5}
            view={library.view}
            onNearEnd={library.loadMore}
          >
            {(asset) => (
              <button
                type="button"
                className={styles.tile}
                aria-pressed={isSelected(asset)}
                disabled={references.some(({ file }) => file === libraryFileAddress(asset))}
                onClick={() => toggleLibraryPick(asset)}
              >
                <Picture
                  src={asset.thumbnailUrl || asset.previewUrl}
                  alt=""
                  icon={ImageIcon}
                  ratio="1"
                  lazy
                />
                <span>{asset.name}</span>
                <small>{captionOf(asset)}</small>
                {isSelected(asset) && <b>已选中</b>}
              </button>
            )}
          </PictureWall>
        )}
      </div>
    </Dialog>
  );
}
