import { Checkbox } from '../../ui/Checkbox';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { optionsOf } from '../../ui/selectOptions';
import fields from '../layout/fields.module.css';
import {
  BUYER_REFERENCE_STRENGTHS,
  BUYER_SHOW_STYLES,
  type BuyerShowOptions,
  lacksPerson,
} from './buyerShowTask';

export const BUYER_SHOW_MODEL_LABEL = 'Vessa 3.5（支持 4K）';

interface OptionFieldsProps {
  options: BuyerShowOptions;
  disabled: boolean;
  /** Strength and another model only apply to a buyer's photo. */
  hasReference: boolean;
  onChange(changes: Partial<BuyerShowOptions>): void;
}

export function StyleFields({ options, disabled, hasReference, onChange }: OptionFieldsProps) {
  return (
    <div className={fields.widePair}>
      <LabeledSelectField
        label="画面风格"
        options={optionsOf(BUYER_SHOW_STYLES)}
        value={options.style}
        note={lacksPerson(options) ? '无真人，按自然商品展示生成' : ''}
        disabled={disabled}
        onChange={(style) => onChange({ style })}
      />
      <LabeledSelectField
        label="参考强度"
        options={optionsOf(BUYER_REFERENCE_STRENGTHS)}
        value={options.strength}
        disabled={disabled || (!hasReference && '请先上传买家参考图')}
        onChange={(strength) => onChange({ strength })}
      />
    </div>
  );
}

export function PersonChecks(props: OptionFieldsProps & { modelHint: string }) {
  const { options, disabled, hasReference, onChange } = props;
  return (
    <>
      <Checkbox
        checked={options.requirePerson}
        disabled={disabled}
        onChange={(requirePerson) => onChange({ requirePerson })}
      >
        真人出镜
      </Checkbox>
      <Checkbox
        checked={options.regenerateModel}
        disabled={disabled || !hasReference || !options.requirePerson}
        onChange={(regenerateModel) => onChange({ regenerateModel })}
      >
        <span title={props.modelHint}>换一位模特</span>
      </Checkbox>
    </>
  );
}
