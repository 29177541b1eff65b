/*
 * Checks when a running query may overwrite a stored record that has been marked as saved in the
 * meantime.
 */
import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { aTask } from '../testing/aTask';
import { patchGenerationTask, storedTask } from './generationTaskStore';
import { TaskUnderway } from './TaskUnderway';

// In the second case the first path line is empty: one path that isn't blank is enough to protect
// a partly saved record.
test.each([
  { status: '已完成', details: { 已保存路径: '/a.png' } },
  { status: '保存部分失败', details: { 已保存路径: '\n/b.png' } },
] as const)(
  'news of a query that is still running leave a record alone that was saved meanwhile: %j',
  (saved) => {
    openTestPage();
    beginAccountScope({ actor_user_id: 1 });
    const underway = new TaskUnderway(aTask({ taskId: 'image_1', status: '生成中' }));
    underway.store();
    patchGenerationTask('request-1', saved);
    underway.note({ status: '生成中', message: '服务端连接波动' });
    expect(storedTask('request-1')).toMatchObject(saved);
    // A save result of its own is written, even over the stored one.
    underway.note({ status: '保存失败' });
    expect(storedTask('request-1')).toMatchObject({ status: '保存失败' });
  },
);
