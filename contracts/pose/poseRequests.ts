/*
 * Describes a pose-change job from the models on offer through quote and submission to the result,
 * and builds the body that a submission sends. A submission extends the quote request, so both
 * name the model, mode, size tier and count in the same fields. `poseWireBody` is the only step
 * that runs: it picks fields by name, so other properties of the request don't reach the body.
 */
import type { PoseChangeMode } from './PoseTask';

/** Priced by the service at submission and never quoted. Its tasks run on the generation-v2 route. */
export const DIRECT_POSE_MODEL = 'image_gpt_2_5';

export interface PoseModelOption {
  generationMode: 'standard' | 'pro';
  sizeTier: '1K' | '2K' | '4K';
  aspectRatios: string[];
  countValues: number[];
}

export interface PoseModel {
  modelId: string;
  displayName: string;
  modelRevision?: number;
  options: PoseModelOption[];
}

export interface PoseCapabilities {
  mode: PoseChangeMode;
  models: PoseModel[];
  mannequinPreparation?: { enabled?: boolean };
}

/** The pose of one output. A valid source has exactly one key. */
export interface PoseSource {
  templateId?: string;
  conditionReceiptId?: string;
  depthReceiptId?: string;
}

export interface PoseQuoteRequest extends Pick<PoseModelOption, 'generationMode' | 'sizeTier'> {
  mode: PoseChangeMode;
  modelId: string;
  count: number;
  aspectRatio?: string;
  conditionKind?: 'mannequin';
}

export interface PoseQuote {
  modelId: string;
  pricingKey: string;
  expiresAt: string;
  estimatedGenerationPoints: string;
  depthPointsDue: string;
}

export interface PoseSubmitBody extends PoseQuoteRequest {
  clientRequestId: string;
  /**
   * Optional because `poseWireBody` leaves it out for `DIRECT_POSE_MODEL`, even when it is set.
   */
  pricingKey?: string;
  customerAssetId: string;
  textPrompt?: string;
  poseSources?: PoseSource[];
}

export interface PoseSubmitReceipt {
  mainTaskId: string;
  chargedPoints: string;
  queryRoute?: 'v2';
}

export interface PoseResultAccess {
  url: string;
  expiresInSeconds: number;
}

/** The fields that a submission sends, in wire order. */
export function poseWireBody(request: PoseSubmitBody): PoseSubmitBody {
  // Spreading false, undefined or an empty text adds no key, so an unset `aspectRatio` is absent
  // rather than undefined. Mode "text" sends the prompt and drops pose sources; other modes do the
  // reverse, and an empty source list still goes out because an array is truthy.
  const { mode, modelId, conditionKind, aspectRatio, poseSources } = request;
  return {
    clientRequestId: request.clientRequestId,
    ...(modelId !== DIRECT_POSE_MODEL && { pricingKey: request.pricingKey }),
    mode,
    modelId,
    customerAssetId: request.customerAssetId,
    count: request.count,
    sizeTier: request.sizeTier,
    generationMode: request.generationMode,
    ...(conditionKind && { conditionKind }),
    ...(aspectRatio && { aspectRatio }),
    ...(mode === 'text' ? { textPrompt: request.textPrompt } : poseSources && { poseSources }),
  };
}
