import type { OwedFile } from '../state/Files';
import type { Hundredths } from '../state/points';
import type { ServiceState } from '../state/ServiceState';
import { type VideoPlan, videoFile } from './videoFile';

/** The part of a task order that gives these files, paid from the video wallet. */
export const processingOrder = (modelId: string, files: OwedFile[], price: Hundredths) => ({
  modelId,
  wallet: 'video' as const,
  pictures: [],
  files,
  price,
});

/** The same for one new video, paid by the second. */
export const videoOrder = ({ prices }: ServiceState, modelId: string, plan: VideoPlan) =>
  processingOrder(modelId, [videoFile(plan)], Math.round(prices.perSecond(modelId) * plan.seconds));
