/*
 * Turns the service's capabilities into what a page may offer for one workflow. The resolutions
 * decide: without an enabled one the result is unavailable and carries a reason. Otherwise the
 * price label and, for image sets, manual prompts and picture counts are looked up one by one, and
 * a refusal leaves out just that feature.
 */
import { UserRefusal } from '../../../contracts/errors/customerMessage';
import {
  type GenerationV2ResolutionOption,
  generationV2EcommerceCountOptions,
  generationV2ImagePriceLabel,
  generationV2ImageResolutionOptions,
  requireGenerationV2EcommerceManualCapability,
} from '../../../contracts/generation-v2/capabilityOptions';
import type { GenerationV2Capabilities } from '../../../contracts/generation-v2/GenerationV2Capabilities';

/** What a page may offer for its workflow, or the reason why it is unavailable. */
export interface RunnerCapability {
  available: boolean;
  /** Users may write the prompts of an image set themselves. */
  manualAvailable: boolean;
  message: string;
  priceLabel: string;
  resolutionOptions: GenerationV2ResolutionOption[];
  countOptions: number[];
}

export const noCapability = (message: string): RunnerCapability => ({
  available: false,
  manualAvailable: false,
  message,
  priceLabel: '',
  resolutionOptions: [],
  countOptions: [],
});

/** The reply, or nothing when the service doesn't support the feature. */
function offered<Answer>(ask: () => Answer): Answer | undefined {
  try {
    return ask();
  } catch (error) {
    // Other errors are passed on, so that a defect isn't mistaken for an unsupported feature.
    if (error instanceof UserRefusal) return undefined;
    throw error;
  }
}

export function runnerCapability(
  capabilities: GenerationV2Capabilities,
  workflowId: string,
): RunnerCapability {
  const resolutionOptions = generationV2ImageResolutionOptions(capabilities, workflowId);
  // False for an empty list too, which then gets the general reason below.
  const available = resolutionOptions.some(({ disabled }) => !disabled);
  if (!available) {
    const reason = resolutionOptions[0]?.disabledReason;
    // The options come after the spread, which would otherwise empty them; the page still gets the
    // disabled ones with their reasons.
    return { ...noCapability(reason || '当前工作流暂不可用'), resolutionOptions };
  }
  const priceLabel = offered(() => generationV2ImagePriceLabel(capabilities, workflowId)) ?? '';
  const isSet = workflowId === 'ecommerce_set';
  const isManual = () => Boolean(requireGenerationV2EcommerceManualCapability(capabilities));
  return {
    available,
    manualAvailable: isSet && offered(isManual) === true,
    message: priceLabel || '服务端能力可用；最终消耗以服务端确认为准',
    priceLabel,
    resolutionOptions,
    countOptions: isSet ? (offered(() => generationV2EcommerceCountOptions(capabilities)) ?? []) : [],
  };
}
