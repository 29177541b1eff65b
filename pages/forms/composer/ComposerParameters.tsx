/*
 * Renders a page's picture settings as controlled select fields. The page owns the values: each
 * comes in with its options, and a new choice goes out through a callback and shows once the page
 * passes it back. `workspaceAppearance` changes two labels and gives the count its stepper.
 */
import styles from './ComposerParameters.module.css';
import { type ComposerOption, ComposerSelectField } from './ComposerSelectField';

/**
 * May be built anew on every render: `ComposerSelectField` also compares the entries by content
 * before it redraws.
 */
type Options = readonly ComposerOption[];

/** What a page offers for its pictures. */
export interface ComposerParametersProps {
  /**
   * If no option has this value, the field puts it on top as a disabled entry, so it stays
   * visible.
   */
  model: string;
  ratio: string;
  resolution: string;
  format: string;
  /**
   * The fields work with strings: 4 is passed on as "4", which is matched against each option's
   * `value`, and a chosen "2" returns through `Number` as 2.
   */
  count: number;
  modelOptions: Options;
  ratioOptions: Options;
  resolutionOptions: Options;
  formatOptions: Options;
  countOptions: Options;
  onModelChange: (model: string) => void;
  onRatioChange: (ratio: string) => void;
  onResolutionChange: (resolution: string) => void;
  /** For pages that leave a choice. */
  onCountChange?: (count: number) => void;
  /** The image page's own labels, and steps for the count. */
  workspaceAppearance?: boolean;
}

/** Model, ratio, resolution, format and count, in two columns. */
export function ComposerParameters(props: ComposerParametersProps) {
  const { workspaceAppearance = false } = props;
  return (
    <div className={styles.grid}>
      <ComposerSelectField
        label="模型"
        value={props.model}
        options={props.modelOptions}
        onChange={props.onModelChange}
      />
      <ComposerSelectField
        label="图片比例"
        value={props.ratio}
        options={props.ratioOptions}
        onChange={props.onRatioChange}
      />
      <ComposerSelectField
        label="分辨率"
        value={props.resolution}
        options={props.resolutionOptions}
        onChange={props.onResolutionChange}
      />
      <ComposerSelectField
        label={workspaceAppearance ? '输出格式' : '格式'}
        value={props.format}
        options={props.formatOptions}
        onChange={() => {}}
      />
      <ComposerSelectField
        label={workspaceAppearance ? '生成张数' : '张数'}
        value={String(props.count)}
        options={props.countOptions}
        onChange={(count) => props.onCountChange?.(Number(count))}
        stepper={workspaceAppearance}
      />
    </div>
  );
}
