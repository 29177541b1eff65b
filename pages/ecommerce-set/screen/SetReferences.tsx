import { FolderOpen, Images, Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import { SET_COUNT_CHOICES } from '../../../contracts/ecommerce-set/setModes';
import { useSelector } from '../../base/useSelector';
import { IMAGE_FILE_TYPES } from '../../ui/acceptedImageFiles';
import { Button } from '../../ui/Button';
import { classNames } from '../../ui/classNames';
import { FileChooser } from '../../ui/FileChooser';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { StatusChip } from '../../ui/StatusChip';
import { useFileDrop } from '../../ui/useFileDrop';
import { usePastedFiles } from '../../ui/usePastedFiles';
import { changeSetCount } from '../form/formActions';
import { replaceSetReference, UPLOADING_MESSAGE, uploadSetReferences } from '../form/referenceActions';
import type { SetDesigner } from '../state/SetDesigner';
import { setFormStatus } from '../state/setFormStatus';
import { Note } from './Note';
import { SetLibraryDialog } from './SetLibraryDialog';
import { SetReferenceCard } from './SetReferenceCard';
import styles from './SetReferences.module.css';
import section from './section.module.css';

const COUNT_OPTIONS = SET_COUNT_CHOICES.map((count) => ({ value: String(count), label: `${count} 张` }));

export function SetReferences({ designer }: { designer: SetDesigner }) {
  const { count, references, isUploading, uploadNotice, isBusy, hasProduct, unusedTokens } = useSelector(
    designer.store,
    (state) => {
      const { count, references, isUploading, uploadNotice } = state;
      const { isBusy, hasProduct, unusedTokens } = setFormStatus(state);
      return { count, references, isUploading, uploadNotice, isBusy, hasProduct, unusedTokens };
    },
  );
  const productChooser = useRef<HTMLInputElement>(null);
  const referenceChooser = useRef<HTMLInputElement>(null);
  const replacementChooser = useRef<HTMLInputElement>(null);
  const replacedId = useRef('');
  const [isLibraryOpen, setLibraryOpen] = useState(false);
  const addFiles = (files: readonly File[]) => void uploadSetReferences(designer, files, 'reference');
  const place = useRef<HTMLElement>(null);
  const drop = useFileDrop(addFiles, isUploading);
  usePastedFiles(place, addFiles, !isUploading);
  const startReplaceReference = (id: string) => {
    replacedId.current = id;
    replacementChooser.current?.click();
  };

  return (
    <section ref={place} className={classNames(styles.references, drop.over && styles.over)} {...drop.target}>
      <div className={section.head}>
        <h2>素材与基础配置</h2>
        <div className={styles.count}>
          <LabeledSelectField
            label="套图数量"
            value={String(count)}
            options={COUNT_OPTIONS}
            disabled={isBusy}
            onChange={(value) => changeSetCount(designer, Number(value))}
          />
        </div>
      </div>
      <Note>商品图必填，最多支持 5 张商品 / 参考图；提示词可手动填写。</Note>
      <div className={section.buttons} data-field="product">
        <Button
          size="small"
          icon={Upload}
          disabled={isUploading && UPLOADING_MESSAGE}
          onClick={() => productChooser.current?.click()}
        >
          上传商品图
        </Button>
        <Button
          size="small"
          icon={Images}
          disabled={isUploading && UPLOADING_MESSAGE}
          onClick={() => referenceChooser.current?.click()}
        >
          批量上传图片
        </Button>
        <Button size="small" icon={FolderOpen} onClick={() => setLibraryOpen(true)}>
          从资产库选择
        </Button>
      </div>
      <FileChooser
        ref={productChooser}
        accept={IMAGE_FILE_TYPES}
        multiple
        onFiles={(files) => uploadSetReferences(designer, files, 'product')}
      />
      <FileChooser ref={referenceChooser} accept={IMAGE_FILE_TYPES} multiple onFiles={addFiles} />
      <FileChooser
        ref={replacementChooser}
        accept={IMAGE_FILE_TYPES}
        onFiles={(files) => replaceSetReference(designer, replacedId.current, files)}
      />
      <div role="status">
        <Note tone={uploadNotice.tone}>{uploadNotice.text}</Note>
      </div>
      {references.length === 0 ? (
        <div className={styles.empty}>
          <b>未上传图片</b>
          <Note>请上传至少 1 张商品图；提示词可逐张手动填写。</Note>
        </div>
      ) : (
        <ul className={styles.cards}>
          {references.map((reference) => (
            <SetReferenceCard
              key={reference.id}
              designer={designer}
              reference={reference}
              offersProductRole={!hasProduct}
              isUploading={isUploading}
              isLocked={isUploading || isBusy}
              onReplace={() => startReplaceReference(reference.id)}
            />
          ))}
        </ul>
      )}
      <Note tone="warning">{unusedTokens && `提示词未引用 ${unusedTokens}，不会使用`}</Note>
      <div role="status">{isUploading && <StatusChip bare tone="working" label="正在上传素材" />}</div>
      {isLibraryOpen && <SetLibraryDialog designer={designer} onClose={() => setLibraryOpen(false)} />}
    </section>
  );
}
