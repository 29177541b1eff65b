import { useMemo } from 'react';
import { DIRECT_POSE_MODEL, type PoseQuoteRequest } from '../../../../contracts/pose/poseRequests';
import type { ApiClient } from '../../../api/ApiClient';
import { type Price, settledPrice } from '../../../forms/price/Price';
import { usePrice } from '../../../forms/price/usePrice';
import type { PoseState } from '../store/PoseState';
import { frozenPlan, isFolderBatch, modeDraft, planPictures } from '../store/poseDraft';
import { jobsToSend } from '../submit/poseFolderBatch';

/** How many pictures the next press orders. */
function pictureCount(state: PoseState): number {
  const plan = frozenPlan(state);
  if (plan) return jobsToSend(plan).length;
  if (state.mode !== 'image') return state.count;
  // Without its price, the button would move.
  return planPictures(state).count || (isFolderBatch(state) ? 0 : state.selection.length);
}

/** Poses have quotes of their own, but for the direct model, which has none. */
export function usePosePrice(apiClient: ApiClient, state: PoseState): Price | undefined {
  // Then the shown price is out of date, and the next press would be refused for it.
  const refusedAt = state.journal.findLast(({ status }) => status === 'quote_changed')?.sentAt;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another source is asked at once
  const source = useMemo(
    () => ({
      async quoteGeneration(request: unknown) {
        const quote = await apiClient.quotePose(request as PoseQuoteRequest);
        return { allowed: true, estimated_points: Number(quote.estimatedGenerationPoints) };
      },
      quoteGenerationV2: apiClient.quoteGenerationV2,
    }),
    [apiClient, refusedAt],
  );
  const { mode, conditionKind, ...draft } = modeDraft(state);
  const { modelId, sizeTier, generationMode, aspectRatio } = frozenPlan(state) ?? draft;
  const isDirect = modelId === DIRECT_POSE_MODEL;
  const count = modelId && !isDirect ? pictureCount(state) : 0;
  const price = usePrice(source, [
    {
      make: () => ({ mode, conditionKind, modelId, count: 1, sizeTier, generationMode, aspectRatio }),
      count,
    },
  ]);
  return isDirect ? { ...settledPrice, note: '按服务端报价' } : price;
}
