import { LabeledInputField } from './LabeledInputField';

/** A read-only setting. */
export function FixedSetting({ label, value, note }: { label: string; value: string; note?: string }) {
  return <LabeledInputField label={label} value={value} note={note} align="end" readOnly />;
}
