import { type ImageModelId, isOrdinaryImageModel } from '../../../contracts/values/imageModels';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import type { SelectOption } from '../../ui/selectOptions';
import styles from './ModelSettings.module.css';

interface Selection {
  model: ImageModelId;
  resolution: string;
  ratio: string;
}

interface ModelSettingsProps {
  /** Begins the accessible name of each field, such as "换装". */
  subject: string;
  legend: string;
  settings: Selection;
  modelOptions: readonly SelectOption[];
  capability: RunnerCapability;
  disabled: boolean;
  onChange: (changes: Partial<Selection>) => void;
}

/** The current value stays in the list while it is not offered, so that the field never shows another one. */
const including = (value: string, options: readonly SelectOption[] = []): readonly SelectOption[] =>
  options.some((option) => option.value === value) ? options : [{ value, label: value }, ...options];

export function ModelSettings({
  subject,
  legend,
  settings,
  modelOptions,
  capability,
  disabled,
  onChange,
}: ModelSettingsProps) {
  const tiers = capability.resolutionOptions;
  return (
    <fieldset className={styles.settings} aria-label={legend}>
      <LabeledSelectField
        label="生成模型"
        aria-label={`${subject}生成模型`}
        value={settings.model}
        options={modelOptions}
        disabled={disabled}
        onChange={(model) => isOrdinaryImageModel(model) && onChange({ model })}
      />
      <LabeledSelectField
        label="清晰度"
        aria-label={`${subject}图片清晰度`}
        value={settings.resolution}
        options={including(settings.resolution, tiers)}
        disabled={disabled}
        onChange={(resolution) => onChange({ resolution })}
      />
      <LabeledSelectField
        label="图片比例"
        aria-label={`${subject}图片比例`}
        value={settings.ratio}
        options={including(
          settings.ratio,
          tiers.find(({ value }) => value === settings.resolution)?.ratioOptions,
        )}
        disabled={disabled}
        onChange={(ratio) => onChange({ ratio })}
      />
    </fieldset>
  );
}
