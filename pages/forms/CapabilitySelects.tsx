import type { RunnerCapability } from '../tasks/generation-v2/RunnerCapability';
import { LabeledSelectField } from '../ui/LabeledSelectField';
import { capabilityObstacle, capabilityRatioOptions, capabilityResolutionOptions } from './capabilityOptions';

interface CapabilitySelectsProps {
  capability: RunnerCapability;
  resolution: string;
  onResolutionChange: (resolution: string) => void;
  resolutionLabel?: string;
  /** Left out where the page has only one. */
  ratio?: { value: string; onChange: (ratio: string) => void; label?: string; unsupported?: string };
}

/** Resolution and ratio of the v2 model. Unavailable options are listed with their reason. */
export function CapabilitySelects(props: CapabilitySelectsProps) {
  const { capability, resolution, onResolutionChange, resolutionLabel = '分辨率', ratio } = props;
  return (
    <>
      {ratio && (
        <LabeledSelectField
          label={ratio.label ?? '图片比例'}
          value={ratio.value}
          options={capabilityRatioOptions(capability, { resolution, ratio: ratio.value }, ratio.unsupported)}
          onChange={ratio.onChange}
        />
      )}
      <LabeledSelectField
        label={resolutionLabel}
        value={resolution}
        options={capabilityResolutionOptions(capability, resolution)}
        onChange={onResolutionChange}
        error={capabilityObstacle(capability, resolution)}
      />
    </>
  );
}
