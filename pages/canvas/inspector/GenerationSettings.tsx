import { useState } from 'react';
import type { CanvasEditorState } from '../../../contracts/canvas/CanvasDocument';
import { Button } from '../../ui/Button';
import { Popover } from '../../ui/Popover';
import { isSchemaModel } from '../models/modelRoutes';
import { DisclosureButton } from './DisclosureButton';
import styles from './GenerationSettings.module.css';
import type { NodeRequest } from './nodeRequest';
import { offeredSettings, optionLabel, settingsSummary, withResolution } from './offeredSettings';
import { SchemaFields } from './SchemaFields';

interface GenerationSettingsProps {
  request: NodeRequest;
  disabled: boolean;
  onChange(settings: CanvasEditorState): void;
}

/** The inspector's settings button and its pop-up. */
export function GenerationSettings({ request, disabled, onChange }: GenerationSettingsProps) {
  const { node, model, settings } = request;
  const [isOpen, setOpen] = useState(false);
  const isVideo = node.type === 'video';
  const { ratios, resolutions, durations, qualities } = offeredSettings(request);
  const summary = settingsSummary(request);
  return (
    <Popover
      trigger={
        <DisclosureButton
          aria-label={`${isVideo ? '视频时长与清晰度' : '画幅与清晰度'}：${summary}`}
          disabled={disabled}
        >
          {summary}
        </DisclosureButton>
      }
      label={isVideo ? '视频设置' : '画幅与清晰度设置'}
      className={styles.settings}
      open={isOpen && !disabled}
      onOpenChange={setOpen}
    >
      <OptionGroup
        label={isVideo ? '视频比例' : '图片比例'}
        options={ratios}
        value={settings.aspect_ratio}
        onPick={(aspect_ratio) => onChange({ ...settings, aspect_ratio })}
      />
      <OptionGroup
        label="分辨率"
        options={resolutions}
        value={settings.resolution}
        onPick={(resolution) => onChange(withResolution(request, resolution))}
      />
      {model && isSchemaModel(node, model) ? (
        <SchemaFields model={model} settings={settings} durations={durations} onChange={onChange} />
      ) : (
        <OptionGroup
          label="视频时长"
          options={durations}
          value={settings.duration_seconds}
          unit=" 秒"
          onPick={(duration_seconds) => onChange({ ...settings, duration_seconds })}
        />
      )}
      <OptionGroup
        label="图片画质"
        options={qualities}
        value={settings.quality}
        onPick={(quality) => onChange({ ...settings, quality })}
      />
    </Popover>
  );
}

interface OptionGroupProps<Value> {
  label: string;
  options: readonly Value[];
  value: Value | undefined;
  unit?: string;
  onPick(value: Value): void;
}

function OptionGroup<Value extends string | number>({
  label,
  options,
  value,
  unit = '',
  onPick,
}: OptionGroupProps<Value>) {
  if (options.length === 0) return null;
  return (
    <fieldset className={styles.group}>
      <legend>{label}</legend>
      {options.map((option) => (
        <Button
          key={option}
          size="small"
          aria-pressed={String(option) === String(value)}
          onClick={() => onPick(option)}
        >
          {optionLabel(String(option)) + unit}
        </Button>
      ))}
    </fieldset>
  );
}
