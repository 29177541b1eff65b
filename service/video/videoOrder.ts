import type { ServiceState } from '../state/ServiceState';
import { type VideoPlan, videoFile } from './videoFile';

/** The part of a task order that makes it one video, paid by the second from the video wallet. */
export function videoOrder({ prices }: ServiceState, modelId: string, plan: VideoPlan) {
  return {
    modelId,
    wallet: 'video' as const,
    pictures: [],
    files: [videoFile(plan)],
    price: Math.round(prices.perSecond(modelId) * plan.seconds),
  };
}
