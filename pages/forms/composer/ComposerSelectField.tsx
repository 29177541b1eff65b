import { memo } from 'react';
import { isSameJson } from '../../../contracts/values/records';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { StepperField } from '../../ui/StepperField';
import type { SelectOption } from '../../ui/selectOptions';
import { useHandler } from '../../ui/useHandler';
import styles from './ComposerParameters.module.css';

/** One value that a page offers. */
export interface ComposerOption extends SelectOption {
  /** For the page; the composer doesn't show it. */
  note?: string;
}

interface ComposerSelectFieldProps {
  label: string;
  value: string;
  options: readonly ComposerOption[];
  onChange: (value: string) => void;
  /** With a step down and up beside it. */
  stepper?: boolean;
}

const NONE_OFFERED: Readonly<Record<string, string>> = {
  现有图片模型: '暂无可用图片模型',
  画面比例: '暂无可用画面比例',
  分辨率: '暂无可用分辨率',
};

/** One parameter of a picture. */
export function ComposerSelectField({ onChange, ...shown }: ComposerSelectFieldProps) {
  return <Field {...shown} onChange={useHandler(onChange)} />;
}

/** Pages rebuild their options on every render, which means on every keystroke. */
const sameField = (
  { options, ...field }: ComposerSelectFieldProps,
  next: ComposerSelectFieldProps,
): boolean =>
  field.value === next.value &&
  field.label === next.label &&
  (options === next.options || isSameJson(options, next.options));

const Field = memo(function Field({ label, value, options, onChange, stepper }: ComposerSelectFieldProps) {
  const none = options.length === 0;
  const shown = none
    ? [{ value: '', label: NONE_OFFERED[label] ?? '暂无可用选项', disabled: true }]
    : withCurrent(options, value);
  const Control = stepper ? StepperField : LabeledSelectField;
  return (
    <div className={label.includes('模型') ? styles.wide : undefined}>
      <Control label={label} value={none ? '' : value} options={shown} onChange={onChange} disabled={none} />
    </div>
  );
}, sameField);

/** A value that is no longer offered is still shown, never replaced by another. */
const withCurrent = (options: readonly ComposerOption[], value: string): readonly ComposerOption[] =>
  options.some((option) => option.value === value)
    ? options
    : [{ value, label: value, disabled: true }, ...options];
