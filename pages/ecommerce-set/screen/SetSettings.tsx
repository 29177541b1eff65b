import {
  choosesFormat,
  imageSetModelLabel,
  resolutionsForModel,
  SET_FORMATS,
  SET_MODELS,
  type SetFormat,
  type SetModel,
  setRatiosForModel,
} from '../../../contracts/ecommerce-set/setModels';
import { useSelector } from '../../base/useSelector';
import type { RunnerCapability } from '../../tasks/generation-v2/RunnerCapability';
import { LabeledSelectField } from '../../ui/LabeledSelectField';
import { plainOptions, type SelectOption } from '../../ui/selectOptions';
import { changeSetModel } from '../form/formActions';
import type { SetDesigner } from '../state/SetDesigner';
import { pageBusy } from '../state/setFormStatus';
import styles from './SetSettings.module.css';

const withCurrent = (options: SelectOption[], current: string): SelectOption[] =>
  options.some(({ value }) => value === current)
    ? options
    : [{ value: current, label: `${current}（当前模型不支持）`, disabled: true }, ...options];

function resolutionOptions(model: SetModel, capability: RunnerCapability): SelectOption[] {
  if (model === 'image_gpt_2_5') {
    return capability.resolutionOptions.map(({ value, label, disabled, disabledReason }) => ({
      value,
      disabled,
      label: disabled ? `${label}（${disabledReason}）` : label,
    }));
  }
  return resolutionsForModel(model).map((value) => ({
    value,
    label: model === 'image_gpt' ? '标准尺寸' : value,
  }));
}

export function SetSettings({ designer }: { designer: SetDesigner }) {
  const { model, ratio, resolution, format, capabilities, capability, isBusy } = useSelector(
    designer.store,
    (state) => {
      const { model, ratio, resolution, format, capabilities, poster } = state;
      return {
        model,
        ratio,
        resolution,
        format,
        capabilities,
        capability: poster.capability,
        isBusy: pageBusy(state),
      };
    },
  );
  return (
    <div className={styles.settings}>
      <LabeledSelectField
        label="模型"
        aria-label="图片模型"
        value={model}
        options={SET_MODELS.map((value) => ({
          value,
          label: imageSetModelLabel(value),
          disabled: value === 'image_gpt_2_5' && !capability.available,
        }))}
        disabled={isBusy}
        onChange={(value) => changeSetModel(designer, value as SetModel)}
      />
      <LabeledSelectField
        label="图片比例"
        value={ratio}
        options={withCurrent(plainOptions(setRatiosForModel(model, capabilities)), ratio)}
        disabled={isBusy}
        onChange={(value) => designer.edit({ ratio: value })}
      />
      <LabeledSelectField
        label="分辨率"
        value={resolution}
        options={withCurrent(resolutionOptions(model, capability), resolution)}
        disabled={isBusy}
        onChange={(value) => designer.edit({ resolution: value })}
      />
      <LabeledSelectField
        label="格式"
        value={format}
        options={
          choosesFormat(model)
            ? SET_FORMATS.map((value) => ({ value, label: value.toUpperCase() }))
            : [{ value: format, label: '模型决定' }]
        }
        disabled={isBusy || (!choosesFormat(model) && '当前模型自行决定图片格式')}
        onChange={(value) => designer.edit({ format: value as SetFormat })}
      />
    </div>
  );
}
