import { useId } from 'react';
import {
  type ImageModelId,
  imageModelOptions,
  imageModelOptionsForPage,
  vessa21ImageModelOption,
  vessa25ImageModelOption,
} from '../../contracts/values/imageModels';
import type { PageKey } from '../../contracts/values/pages';
import type { RunnerCapability } from '../tasks/generation-v2/RunnerCapability';
import styles from './ImageModelSelector.module.css';

interface ImageModelSelectorProps {
  page: PageKey;
  value: string;
  onChange: (model: ImageModelId) => void;
  /** For pages that also offer the v2 model. */
  gpt25Capability?: Pick<RunnerCapability, 'available' | 'message'>;
}

interface ModelEntry {
  value: ImageModelId;
  label: string;
  note: string;
  disabled?: boolean;
}

function entriesFor(page: PageKey, gpt25?: ImageModelSelectorProps['gpt25Capability']): ModelEntry[] {
  if (page !== 'product' && page !== 'detail' && page !== 'poster') return [];
  const entries: ModelEntry[] = [...imageModelOptionsForPage(page)];
  if (page !== 'detail') {
    const unit = page === 'product' ? '张母图' : '张';
    entries.push({ ...vessa21ImageModelOption, note: '清晰度可选；实际扣点以服务端为准' });
    entries.push({ ...vessa25ImageModelOption, note: `预计 1.00 点/${unit}；实扣以服务端为准` });
  }
  const newest = imageModelOptions.find(({ id }) => id === 'image_gpt_2_5');
  if (gpt25 && newest && page !== 'product') {
    const { available, message } = gpt25;
    entries.push({ ...newest, note: available ? '按服务端报价' : message, disabled: !available });
  }
  return entries;
}

/** The page's models, each with a short note. Renders nothing on pages without a choice. */
export function ImageModelSelector({ page, value, onChange, gpt25Capability }: ImageModelSelectorProps) {
  const name = useId();
  const entries = entriesFor(page, gpt25Capability);
  if (entries.length === 0) return null;
  return (
    <fieldset className={styles.panel}>
      <legend>
        模型选择 <small>本次生成</small>
      </legend>
      {entries.map((entry) => (
        <label key={entry.value} className={styles.model}>
          <input
            type="radio"
            name={name}
            checked={entry.value === value}
            disabled={entry.disabled}
            onChange={() => onChange(entry.value)}
          />
          <b>{entry.label}</b>
          <small>{entry.note}</small>
        </label>
      ))}
    </fieldset>
  );
}
