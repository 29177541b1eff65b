import { expect, test } from 'vitest';
import { memoryStorage, openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, scopedStorageKey } from '../../base/accountScope';
import { cardState } from '../cards/cardState';
import { needsLegacyRecovery } from '../legacy/needsLegacyRecovery';
import { canReplayTask } from '../replay/canReplayTask';
import { aTask } from '../testing/aTask';
import type { GenerationTask } from './GenerationTask';
import {
  GENERATION_TASK_STORAGE_KEY,
  loadGenerationTasks,
  upsertGenerationTask,
} from './generationTaskStore';

const whole: GenerationTask = {
  ...aTask({ taskId: 'image_1', status: '已完成', message: '已自动保存 1 张图片', outputDir: '/out' }),
  resultImages: ['https://r.test/1.png'],
  runtimeLogs: [{ label: '上传素材', status: 'done', time: '08:00:00' }],
  details: { 模型: 'Vessa3.0' },
  regenerateRequest: { submitMethod: 'generation', payload: { model: 'image_gpt' } },
};

function openOn(...records: object[]): void {
  beginAccountScope({ actor_user_id: 1 });
  const text = JSON.stringify(records);
  openTestPage(memoryStorage(new Map([[scopedStorageKey(GENERATION_TASK_STORAGE_KEY), text]])));
}

test('what an older client wrote in another form is read as it was meant', () => {
  openOn({ ...whole, taskId: 42, details: { 张数: 3 } });
  expect(loadGenerationTasks()).toMatchObject([{ taskId: '42', details: { 张数: '3' } }]);
});

test.each(Object.keys(whole))('a broken %s costs neither the other requests nor new ones', (field) => {
  for (const value of [null, 5, 'x', true, {}, [null], { a: null }]) {
    openOn({ ...whole, [field]: value }, aTask({ id: 'other' }));
    upsertGenerationTask(aTask({ id: 'new' }));
    const tasks = loadGenerationTasks();
    expect(tasks.map(({ id }) => id)).toEqual(expect.arrayContaining(['other', 'new']));
    const read = (task: GenerationTask) => [cardState(task), needsLegacyRecovery(task), canReplayTask(task)];
    expect(() => tasks.map(read)).not.toThrow();
  }
});
