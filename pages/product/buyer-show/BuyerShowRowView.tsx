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
import { type BuyerShowRow, isStepEditable, type RowState, type RowStep, withPhoto } from './BuyerShowRow';
import styles from './BuyerShowRowView.module.css';
import type { BuyerShowSubject } from './buyerShowTask';
import type { BuyerShowBatch } from './useBuyerShowBatch';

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
  { name: 'category', label: '商品类型', placeholder: '可选，留空使用批量类型' },
  { name: 'scene', label: '场景说明', placeholder: '可选，留空使用批量说明' },
] as const;

interface BuyerShowRowViewProps
  extends RowState,
    Pick<BuyerShowBatch, 'changeRow' | 'removeRow' | 'refusePhoto'> {
  /** From 1. */
  position: number;
  isLocked: boolean;
}

export const BuyerShowRowView = memo(function BuyerShowRowView(props: BuyerShowRowViewProps) {
  const { row, step, message, reason, category, scene, position, isLocked, changeRow } = props;
  const disabled = isLocked || !isStepEditable(step);
  const title = row.productName || `商品 ${position}`;
  const [word, tone] = STEPS[step];
  const count = step === 'done' ? '4 张结果' : '计划 4 张';
  const kept: Partial<BuyerShowSubject> = row.kept ?? {};
  const facts = [category || '商品类型待填', scene].filter(Boolean);
  const choose = (changesWith: (file: File) => Partial<BuyerShowRow>) => (files: File[]) => {
    const [file] = acceptedImageFiles(files);
    if (file) changeRow(row.id, changesWith(file));
    else props.refusePhoto();
  };
  return (
    <li>
      <fieldset className={styles.row} aria-label={title}>
        <PhotoSlot
          label="替换商品图"
          inputLabel={`商品图 ${position}`}
          file={row.productFile}
          disabled={disabled}
          onFiles={choose((file) => withPhoto(row, file))}
        />
        <div className={styles.words}>
          <b>{title}</b>
          <p className={fields.note}>{facts.join(' · ')}</p>
        </div>
        <div className={styles.status}>
          <StatusChip bare={tone !== 'error'} label={`${word} · ${count}`} tone={tone} />
          {message && step !== 'done' && (
            <p className={fields.note}>
              {message} <RechargeLink reason={reason} />
            </p>
          )}
        </div>
        <PhotoSlot
          label={row.referenceFile ? '更换买家参考' : '选择买家参考'}
          inputLabel={`参考图 ${position}`}
          file={row.referenceFile}
          disabled={disabled}
          onFiles={choose((referenceFile) => ({ referenceFile }))}
          remove={{
            label: `移除参考图 ${position}`,
            onClick: () => changeRow(row.id, { referenceFile: undefined }),
          }}
        >
          参考
        </PhotoSlot>
        {!isLocked && step === 'waiting' && (
          <IconButton
            icon={X}
            size="small"
            label={`移除此行 ${position}`}
            className={styles.remove}
            onClick={onFirstClick(() => props.removeRow(row.id))}
          />
        )}
        <div className={styles.edit}>
          <Collapsible title="编辑本项">
            <div className={styles.fields}>
              {TEXT_FIELDS.map(({ name, label, placeholder }) => (
                <LabeledInputField
                  key={name}
                  label={label}
                  aria-label={`${label} ${position}`}
                  placeholder={kept[name] === '' ? '可选' : (kept[name] ?? placeholder)}
                  value={row[name]}
                  disabled={disabled}
                  onChange={(text) => changeRow(row.id, { [name]: text })}
                />
              ))}
            </div>
          </Collapsible>
        </div>
      </fieldset>
    </li>
  );
});
