import { aspectRatioFromOutputSize } from '../../../contracts/values/pixelSizes';
import type { GenerationTask } from '../records/GenerationTask';

/** Width to height of the pictures that a task is about; undefined where the service chooses. */
export function askedRatio({ details, targetOutputSize = '' }: GenerationTask): number | undefined {
  const asked = details?.比例 || aspectRatioFromOutputSize(targetOutputSize);
  const [width = 0, height = 0] = asked.split(':').map(Number);
  return width > 0 && height > 0 ? width / height : undefined;
}
