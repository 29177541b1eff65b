import { UserRefusal } from '../errors/customerMessage';
import { imageModelResolutionOptions, type ValueOption } from '../values/imageModels';
import type { SizeTier } from '../values/pixelSizes';
import { assertGenerationV2Capabilities } from './assertGenerationV2Capabilities';
import { MANUAL_INPUT_MODES, publishedVariant } from './assertImageWorkflowCapability';
import { capabilityError } from './capabilityError';
import type {
  Availability,
  GenerationV2ModelCapability,
  GenerationV2ModelId,
  GenerationV2TierCapability,
  GenerationV2WorkflowCapability,
} from './GenerationV2Capabilities';
import {
  ecommerceFlexibleCounts,
  ecommerceLegacyCounts,
  hasImageWorkflowSchema,
} from './imageWorkflowFields';
import { imageWorkflowRatioSizes } from './imageWorkflowSchema';
import { schemaMatches } from './schemaMatches';

/**
 * The options that pages may offer, read from the capability document. Each call checks the document, so that a
 * malformed one never yields an option; the check is cached per model.
 */

export interface GenerationV2ResolutionOption {
  value: SizeTier;
  label: string;
  disabled: boolean;
  /** Empty when the tier is enabled. */
  disabledReason: string;
  aspectRatioSizes: Record<string, string>;
  ratioOptions: ValueOption[];
}

/** The fields of a request that choose its picture size; pages pass the request itself. */
interface ImageSizeSelection {
  resolution?: unknown;
  aspect_ratio?: unknown;
  aspectRatio?: unknown;
}

interface Offer {
  model: GenerationV2ModelCapability;
  workflow: GenerationV2WorkflowCapability;
}

function findModel(response: unknown, id: GenerationV2ModelId): GenerationV2ModelCapability {
  const { models } = assertGenerationV2Capabilities(response);
  return models.find((entry) => entry.model === id) ?? capabilityError(`models.${id}`);
}

/** Workflows without a schema may be listed, but nothing can be asked of them. */
function findWorkflow(model: GenerationV2ModelCapability, id: string): GenerationV2WorkflowCapability {
  const workflow = model.workflows.find((entry) => entry.id === id);
  const usable = model.model !== 'image_gpt_2_5' || hasImageWorkflowSchema(id);
  return workflow && usable ? workflow : capabilityError(`${model.model}.workflows.${id}`);
}

function mustBeAvailable({ available, disabled_reason: reason }: Availability, fallback: string): void {
  if (!available) throw new UserRefusal(reason?.trim() || fallback);
}

function requireOffer(response: unknown, modelId: GenerationV2ModelId, workflowId: string): Offer {
  const model = findModel(response, modelId);
  mustBeAvailable(model, '该模型尚未开放，请稍后重试');
  const workflow = findWorkflow(model, workflowId);
  mustBeAvailable(workflow, '该工作流尚未开放，请稍后重试');
  return { model, workflow };
}

/**
 * The model, when it and the workflow may be used now.
 * @public
 */
export function requireGenerationV2Capability(
  response: unknown,
  model: GenerationV2ModelId,
  workflowId: string,
): GenerationV2ModelCapability {
  return requireOffer(response, model, workflowId).model;
}

/** The image-set workflow, when users may write its prompts themselves. */
export function requireGenerationV2EcommerceManualCapability(
  response: unknown,
): GenerationV2WorkflowCapability {
  const { workflow } = requireOffer(response, 'image_gpt_2_5', 'ecommerce_set');
  if (!schemaMatches(workflow.input_modes, MANUAL_INPUT_MODES)) {
    throw new UserRefusal('服务端尚未开放Vessa3.5套图手动提示词');
  }
  return workflow;
}

/** How many pictures an image set may have. */
export function generationV2EcommerceCountOptions(response: unknown): number[] {
  const { workflow } = requireOffer(response, 'image_gpt_2_5', 'ecommerce_set');
  const { flexibleEcommerce } = publishedVariant(workflow, false);
  return [...(flexibleEcommerce ? ecommerceFlexibleCounts : ecommerceLegacyCounts)];
}

/** How the workflow is priced. The points themselves only ever come from a quote. */
export function generationV2ImagePriceLabel(response: unknown, workflowId: string): string {
  requireOffer(response, 'image_gpt_2_5', workflowId);
  const isCollage = ['product_main', 'detail', 'buyer_show'].includes(workflowId);
  return isCollage ? '按母图报价，裁切不另计' : '按所选参数获取服务端报价';
}

/**
 * The tiers of a workflow. Those that can't be used now are listed too, with the reason, so that the page can
 * show it.
 */
export function generationV2ImageResolutionOptions(
  response: unknown,
  workflowId: string,
): GenerationV2ResolutionOption[] {
  const model = findModel(response, 'image_gpt_2_5');
  return resolutionOptions({ model, workflow: findWorkflow(model, workflowId) });
}

function resolutionOptions({ model, workflow }: Offer): GenerationV2ResolutionOption[] {
  const labels = imageModelResolutionOptions(model.model);
  return (workflow.resolution_options ?? [onlyTier(workflow)]).map((tier) => {
    const obstacle = [model, workflow, tier].find((level) => !level.available);
    return {
      value: tier.resolution,
      label: labels.find((option) => option.value === tier.resolution)?.label ?? tier.resolution,
      disabled: obstacle !== undefined,
      disabledReason: obstacle ? obstacle.disabled_reason?.trim() || '该档位暂不可用' : '',
      aspectRatioSizes: { ...tier.aspect_ratio_sizes },
      ratioOptions: Object.keys(tier.aspect_ratio_sizes).map((ratio) => ({ value: ratio, label: ratio })),
    };
  });
}

/** What a model without higher tiers offers. */
function onlyTier({
  id,
  available,
  disabled_reason,
}: GenerationV2WorkflowCapability): GenerationV2TierCapability {
  return {
    resolution: '1K',
    available,
    disabled_reason,
    aspect_ratio_sizes: imageWorkflowRatioSizes(id, '1K'),
    unavailable_aspect_ratios: [],
  };
}

/** The tier of a selection, when the service offers the selection as a whole. */
export function requireGenerationV2ImageSelection(
  response: unknown,
  workflowId: string,
  { resolution, aspect_ratio: ratio, aspectRatio: size }: ImageSizeSelection,
): GenerationV2ResolutionOption {
  const offer = requireOffer(response, 'image_gpt_2_5', workflowId);
  const option = resolutionOptions(offer).find((tier) => tier.value === resolution);
  if (!option) throw new UserRefusal('当前工作流不支持所选分辨率，请重新选择');
  if (option.disabled) throw new UserRefusal(option.disabledReason);
  const sizes = new Map<unknown, string>(Object.entries(option.aspectRatioSizes));
  if (!sizes.has(ratio) || sizes.get(ratio) !== size) {
    throw new UserRefusal('当前工作流的分辨率、比例与像素尺寸不一致，请重新选择');
  }
  return option;
}
