/*
 * Checks which tasks the legacy recovery takes. Each row of one table is tried twice, as a running
 * task with an id and as one still unsent, and both predicates must give the same answer.
 */
import { expect, test } from 'vitest';
import { aTask, type TaskFields } from '../testing/aTask';
import { isLeftUnsent, needsLegacyRecovery } from './needsLegacyRecovery';

const regenerateRequest = { submitMethod: 'generation', payload: {} } as const;

// Some rows differ in one rule only: the set designer page counts with a request body and not
// without, a batch by its label.
test.each<[TaskFields, boolean]>([
  [{ page: 'multi_image' }, true],
  [{ page: 'sku_image' }, true],
  [{ page: 'product_package' }, true],
  [{ page: undefined }, true],
  [{ page: 'batch', workspace: '详情页图片' }, true],
  [{ page: 'ecommerce_set_designer', regenerateRequest }, true],
  [{ page: 'ecommerce_set_designer' }, false],
  [{ page: 'batch', workspace: '视频生成' }, false],
  [{ page: 'batch', workspace: '跨境视频', businessMode: 'crossBorder' }, false],
  [{ page: 'video' }, false],
  [{ page: 'motion_transfer' }, false],
  [{ page: 'video_upscale' }, false],
  [{ page: 'digital_human' }, false],
  [{ page: 'canvas', regenerateRequest }, false],
  [{ page: 'outfit_batch' }, false],
  [{ page: 'pose_studio' }, false],
  [{ page: 'xiaohongshu_note' }, false],
  [{ generationRoute: 'v2' }, false],
  [{ details: { agentRunId: 'run' } }, false],
])('legacy recovery takes %j: %s', (fields, isTaken) => {
  const running = aTask({ ...fields, taskId: 'task_1', status: '生成中' });
  const unsent = aTask({ ...fields, status: '准备生成', generationSubmissionState: 'unconfirmed' });
  // An infinite `now` makes the record quiet whatever its `updatedAt`; the `true` below skips that
  // check as well.
  expect(needsLegacyRecovery(running, Infinity)).toBe(isTaken);
  expect(isLeftUnsent(unsent, true)).toBe(isTaken);
});
