import { Checkbox } from '../../ui/Checkbox';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import styles from './SkuFields.module.css';
import type { SkuForm } from './SkuForm';
import { SKU_MAX_QUANTITY, SKU_PACK_PRESETS, SKU_REFERENCE_MODES, SKU_STYLE_TEMPLATES } from './skuPresets';

/** What the SKU page and the product package both ask for. */
type SkuChoices = Pick<
  SkuForm,
  'presets' | 'hasCustom' | 'custom' | 'templateId' | 'referenceMode' | 'referenceFiles'
>;

interface SkuChoiceProps {
  form: SkuChoices;
  onChange(changes: Partial<SkuChoices>): void;
}

export function SkuQuantityChecks({ form: { presets, hasCustom, custom }, onChange }: SkuChoiceProps) {
  const tick = (quantity: number, isTicked: boolean) => {
    const others = presets.filter((other) => other !== quantity);
    // Sorted, so that the same quantities are the same settings.
    onChange({ presets: isTicked ? [...others, quantity].sort((a, b) => a - b) : others });
  };
  return (
    <div className={styles.quantities} data-field="quantity">
      {SKU_PACK_PRESETS.map(({ quantity, label }) => (
        <Checkbox key={quantity} checked={presets.includes(quantity)} onChange={(on) => tick(quantity, on)}>
          {label}
        </Checkbox>
      ))}
      <Checkbox checked={hasCustom} onChange={(on) => onChange({ hasCustom: on })}>
        自定义数量
      </Checkbox>
      {hasCustom && (
        <LabeledInputField
          data-field="custom"
          label="自定义数量"
          type="number"
          align="end"
          min={1}
          max={SKU_MAX_QUANTITY}
          value={custom}
          onChange={(typed) => onChange({ custom: typed })}
        />
      )}
    </div>
  );
}

const byName = (entries: readonly { id: string; name: string }[]) =>
  entries.map(({ id, name }) => ({ value: id, label: name }));

export function SkuStyleSelects({ form, onChange, styleLabel }: SkuChoiceProps & { styleLabel: string }) {
  return (
    <>
      <LabeledSelectField
        label={styleLabel}
        title={SKU_STYLE_TEMPLATES.find(({ id }) => id === form.templateId)?.description}
        options={byName(SKU_STYLE_TEMPLATES)}
        value={form.templateId}
        onChange={(templateId) => onChange({ templateId })}
      />
      <LabeledSelectField
        label="参考方式"
        options={byName(SKU_REFERENCE_MODES)}
        value={form.referenceMode}
        disabled={form.referenceFiles.length === 0 && '请先添加风格参考图'}
        onChange={(referenceMode) => onChange({ referenceMode })}
      />
    </>
  );
}
