import type { CanvasEditorState } from '../../../contracts/canvas/CanvasDocument';
import type { CanvasModelRoute } from '../../../contracts/canvas/CanvasModelRoutes';
import { Checkbox } from '../../ui/Checkbox';
import { LabeledInputField } from '../../ui/LabeledInputField';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import {
  DURATION_FIELDS,
  isBooleanField,
  schemaExtraFields,
  schemaFieldValue,
  withSchemaField,
} from '../models/schemaFields';

interface SchemaFieldsProps {
  model: CanvasModelRoute;
  settings: CanvasEditorState;
  durations: readonly number[];
  onChange(settings: CanvasEditorState): void;
}

const choices = (values: readonly unknown[], unit = '') => [
  { value: '', label: '请选择', disabled: true },
  ...values.map((value) => ({ value: String(value), label: String(value) + unit })),
];

/** The length and the extra fields of a video model that describes its own. */
export function SchemaFields(props: SchemaFieldsProps) {
  const { model, settings, onChange } = props;
  return (
    <>
      {DURATION_FIELDS.some((field) => model.field_schema?.[field]) && <DurationField {...props} />}
      {schemaExtraFields(model).map((field) => {
        const label = model.field_schema?.[field]?.label || field;
        const value = schemaFieldValue(settings, field);
        const allowed = model.enum_options?.[field] ?? [];
        const set = (next: unknown) => onChange(withSchemaField(settings, field, next));
        return isBooleanField(model, field) ? (
          <Checkbox key={field} checked={value === true} onChange={set}>
            {label}
          </Checkbox>
        ) : (
          <LabeledSelectField
            key={field}
            label={label}
            options={choices(allowed)}
            value={allowed.includes(value) ? String(value) : ''}
            onChange={(text) => set(allowed.find((option) => String(option) === text))}
          />
        );
      })}
    </>
  );
}

function DurationField({ model, settings, durations, onChange }: SchemaFieldsProps) {
  const isFromReference = model.duration_source === 'reference_video';
  const seconds = settings.duration_seconds;
  const field = {
    label: '视频时长',
    note: isFromReference ? '来自参考视频' : undefined,
    onChange: (text: string) =>
      onChange({ ...settings, duration_seconds: text === '' ? undefined : Number(text) }),
  };
  return durations.length > 0 ? (
    <LabeledSelectField
      {...field}
      options={choices(durations, ' 秒')}
      value={durations.find((option) => option === seconds) ?? ''}
      disabled={isFromReference}
    />
  ) : (
    <LabeledInputField
      {...field}
      type="number"
      min={0}
      step="any"
      align="end"
      value={seconds ?? ''}
      readOnly={isFromReference}
    />
  );
}
