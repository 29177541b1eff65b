import { workspaceLabel } from '../../../contracts/values/workspaces';
import { isoNow } from '../../base/isoNow';
import type { GenerationTask } from '../records/GenerationTask';

export type TaskFields = Partial<Omit<GenerationTask, 'workspace'>> & { workspace?: string };

/** A request of the image page, made now; a test names only what matters to it. */
export function aTask({ workspace = '图片生成', ...fields }: TaskFields = {}): GenerationTask {
  const now = isoNow();
  return {
    id: 'request-1',
    businessMode: 'domestic',
    page: 'multi_image',
    workspace: workspaceLabel(workspace),
    createdAt: now,
    updatedAt: now,
    ...fields,
  };
}
