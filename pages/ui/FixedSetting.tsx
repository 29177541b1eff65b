import { LabeledInputField } from './LabeledInputField';

/** A setting that the user sees but can't change here. */
export function FixedSetting({ label, value, note }: { label: string; value: string; note?: string }) {
  return <LabeledInputField label={label} value={value} note={note} align="end" readOnly />;
}
