import { isoNow } from '../../base/isoNow';
import type { GenerationTask } from '../records/GenerationTask';

/** A request of the image page, made now; a test names only what matters to it. */
export function aTask(fields: Partial<GenerationTask> = {}): GenerationTask {
  const now = isoNow();
  return {
    id: 'request-1',
    businessMode: 'domestic',
    page: 'multi_image',
    workspace: '图片生成',
    createdAt: now,
    updatedAt: now,
    ...fields,
  };
}
