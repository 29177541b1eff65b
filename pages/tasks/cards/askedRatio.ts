import { aspectRatioFromOutputSize } from '../../../contracts/values/pixelSizes';
import type { GenerationTask } from '../records/GenerationTask';

/** Width to height of a task's pictures; undefined where the service chooses. */
export function askedRatio({ details, targetOutputSize = '' }: GenerationTask): number | undefined {
  const asked = details?.比例 || aspectRatioFromOutputSize(targetOutputSize);
  const [width = 0, height = 0] = asked.split(':').map(Number);
  return width > 0 && height > 0 ? width / height : undefined;
}
