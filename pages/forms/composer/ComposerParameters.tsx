import styles from './ComposerParameters.module.css';
import { type ComposerOption, ComposerSelectField } from './ComposerSelectField';

type Options = readonly ComposerOption[];

/** What a page offers for its pictures. A field that is shown needs its options and its change callback. */
export interface ComposerParametersProps {
  model: string;
  ratio: string;
  resolution: string;
  format: string;
  count: number;
  modelOptions?: Options;
  ratioOptions?: Options;
  resolutionOptions: Options;
  formatOptions?: Options;
  countOptions?: Options;
  onModelChange?: (model: string) => void;
  onRatioChange?: (ratio: string) => void;
  onResolutionChange: (resolution: string) => void;
  onFormatChange?: (format: string) => void;
  onCountChange?: (count: number) => void;
  parameterLabels?: Partial<Record<'model' | 'ratio' | 'resolution' | 'format' | 'count', string>>;
  showModelControl?: boolean;
  showRatioControl?: boolean;
  showFormatControl?: boolean;
  showCountControl?: boolean;
}

const nothing = () => {};

/** Model, ratio, resolution, format and count, in two columns. */
export function ComposerParameters({ stepper, ...given }: ComposerParametersProps & { stepper: boolean }) {
  const { parameterLabels: labels = {}, onCountChange } = given;
  const { showModelControl = true, showRatioControl = true } = given;
  const { showFormatControl = true, showCountControl = true } = given;
  return (
    <div className={styles.grid}>
      {showModelControl && (
        <ComposerSelectField
          label={labels.model ?? '模型'}
          value={given.model}
          options={given.modelOptions ?? []}
          onChange={given.onModelChange ?? nothing}
        />
      )}
      {showRatioControl && (
        <ComposerSelectField
          label={labels.ratio ?? '图片比例'}
          value={given.ratio}
          options={given.ratioOptions ?? []}
          onChange={given.onRatioChange ?? nothing}
        />
      )}
      <ComposerSelectField
        label={labels.resolution ?? '分辨率'}
        value={given.resolution}
        options={given.resolutionOptions}
        onChange={given.onResolutionChange}
      />
      {showFormatControl && (
        <ComposerSelectField
          label={labels.format ?? '输出格式'}
          value={given.format}
          options={given.formatOptions ?? []}
          onChange={given.onFormatChange ?? nothing}
        />
      )}
      {showCountControl && (
        <ComposerSelectField
          label={labels.count ?? '生成张数'}
          value={String(given.count)}
          options={given.countOptions ?? []}
          onChange={(count) => onCountChange?.(Number(count))}
          stepper={stepper}
        />
      )}
    </div>
  );
}
