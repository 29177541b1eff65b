import { X } from 'lucide-react';
import { memo } from 'react';
import { acceptedImageFiles } from '../../ui/acceptedImageFiles';
import { Collapsible } from '../../ui/Collapsible';
import { IconButton } from '../../ui/IconButton';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { onFirstClick } from '../../ui/onFirstClick';
import { RechargeLink } from '../../ui/RechargeLink';
import { StatusChip } from '../../ui/StatusChip';
import type { Tone } from '../../ui/Tone';
import fields from '../layout/fields.module.css';
import { PhotoSlot } from '../layout/PhotoSlot';
import type { BuyerShowBatch } from './BuyerShowBatch';
import { type BuyerShowRow, isRowEditable, type RowStep } from './BuyerShowRow';
import styles from './BuyerShowRowView.module.css';

const STEPS: Record<RowStep, [word: string, tone: Tone]> = {
  waiting: ['待生成', 'neutral'],
  uploading: ['上传中', 'working'],
  submitting: ['提交中', 'working'],
  generating: ['生成中', 'working'],
  saving: ['保存中', 'working'],
  done: ['已完成', 'success'],
  failed: ['失败', 'error'],
  blocked: ['等待恢复', 'warning'],
};

const TEXT_FIELDS = [
  { name: 'productName', label: '商品名称', placeholder: '' },
  { name: 'category', label: '商品类型', placeholder: '必填' },
  { name: 'scene', label: '场景说明', placeholder: '可选，留空使用批量说明' },
] as const;

interface BuyerShowRowViewProps {
  batch: BuyerShowBatch;
  row: BuyerShowRow;
  /** From 1. */
  position: number;
  batchScene: string;
  isLocked: boolean;
}

export const BuyerShowRowView = memo(function BuyerShowRowView(props: BuyerShowRowViewProps) {
  const { batch, row, position, batchScene, isLocked } = props;
  const disabled = isLocked || !isRowEditable(row);
  const title = row.productName || `商品 ${position}`;
  const [word, tone] = STEPS[row.step];
  const count = row.images.length > 0 ? `${row.images.length} 张结果` : '计划 4 张';
  const facts = [row.category || '商品类型待填', row.scene || batchScene].filter(Boolean);
  const choose = (slot: 'productFile' | 'referenceFile') => (files: File[]) => {
    const [file] = acceptedImageFiles(files);
    if (file) batch.editRow(row.id, { [slot]: file });
    else batch.tell('请上传 JPG、PNG 或 WEBP 图片', 'warning');
  };
  return (
    <li>
      <fieldset className={styles.row} aria-label={title}>
        <PhotoSlot
          label="替换商品图"
          inputLabel={`商品图 ${position}`}
          file={row.productFile}
          disabled={disabled}
          onFiles={choose('productFile')}
        />
        <div className={styles.words}>
          <b>{title}</b>
          <p className={fields.note}>{facts.join(' · ')}</p>
        </div>
        <div className={styles.status}>
          <StatusChip bare={tone !== 'error'} label={`${word} · ${count}`} tone={tone} />
          {row.message && row.step !== 'done' && (
            <p className={fields.note}>
              {row.message} <RechargeLink reason={row.reason} />
            </p>
          )}
        </div>
        <PhotoSlot
          label={row.referenceFile ? '更换买家参考' : '选择买家参考'}
          inputLabel={`参考图 ${position}`}
          file={row.referenceFile}
          disabled={disabled}
          onFiles={choose('referenceFile')}
          remove={{
            label: `移除参考图 ${position}`,
            onClick: () => batch.editRow(row.id, { referenceFile: undefined }),
          }}
        >
          参考
        </PhotoSlot>
        {!isLocked && row.step === 'waiting' && (
          <IconButton
            icon={X}
            size="small"
            label={`移除此行 ${position}`}
            className={styles.remove}
            onClick={onFirstClick(() => batch.removeRow(row.id))}
          />
        )}
        <div className={styles.edit}>
          <Collapsible title="编辑本项">
            <div className={styles.fields}>
              {TEXT_FIELDS.map(({ name, label, placeholder }) => (
                <LabeledInputField
                  key={name}
                  data-field={name === 'category' && !row.category.trim() ? name : undefined}
                  label={label}
                  aria-label={`${label} ${position}`}
                  placeholder={placeholder}
                  value={row[name]}
                  disabled={disabled}
                  onChange={(text) => batch.editRow(row.id, { [name]: text })}
                />
              ))}
            </div>
          </Collapsible>
        </div>
      </fieldset>
    </li>
  );
});
