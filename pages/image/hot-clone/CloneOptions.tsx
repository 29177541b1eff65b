import { Checkbox } from '../../ui/Checkbox';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import styles from './CloneOptions.module.css';
import type { CloneForm } from './cloneOrder';

const modes = [
  { value: 'single', label: '单图复刻' },
  { value: 'multi', label: '多图复刻' },
];

interface CloneOptionsProps {
  form: CloneForm;
  onChange: (changes: Partial<CloneForm>) => void;
}

/** How many references count, and what of them is kept. */
export function CloneOptions({ form, onChange }: CloneOptionsProps) {
  return (
    <div className={styles.options}>
      <LabeledSelectField
        label="复刻模式"
        value={form.mode}
        options={modes}
        onChange={(mode) => onChange({ mode: mode === 'single' ? 'single' : 'multi' })}
      />
      {form.model === 'image_gpt_2_5' && (
        <div className={styles.kept}>
          <Checkbox checked={form.keepsPose} onChange={(keepsPose) => onChange({ keepsPose })}>
            保留姿势
          </Checkbox>
          <Checkbox checked={form.keepsMood} onChange={(keepsMood) => onChange({ keepsMood })}>
            保留氛围
          </Checkbox>
        </div>
      )}
      <p>自动避开品牌水印，发布前人工确认</p>
    </div>
  );
}
