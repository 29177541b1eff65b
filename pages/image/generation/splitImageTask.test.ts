import { beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope, currentAccountScope } from '../../base/accountScope';
import { announcements } from '../../base/announce';
import { dismissedTaskIds, dismissTaskCard } from '../../tasks/cards/dismissedTaskCards';
import { reportTasks } from '../../tasks/cards/reportTasks';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { loadGenerationTasks, upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import { acquireBatchPollTask, releaseBatchPollTask } from '../../tasks/records/taskClaims';
import { aTask } from '../../tasks/testing/aTask';
import { splitFinishedTasks } from './splitImageTask';

const finished: Partial<GenerationTask> = {
  taskId: 'image_1',
  selectedClientModel: 'image_nanoBanana2',
  status: '已完成',
  chargedPoints: '1.6',
  outputCount: '2',
  resultImages: ['orvx-local://a', 'orvx-local://b'],
  details: { 已保存路径: '/out/a\n/out/b', legacyImageSettlement: 'confirmed' },
};

beforeEach(() => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
});

test('each picture gets a record with its own file and its part of the price', () => {
  upsertGenerationTask(aTask(finished));
  acquireBatchPollTask('request-1');
  splitFinishedTasks('domestic');
  expect(loadGenerationTasks()).toHaveLength(1);
  releaseBatchPollTask('request-1');
  splitFinishedTasks('domestic');
  splitFinishedTasks('domestic');
  const part = { chargedPoints: '0.8', outputCount: '1' };
  expect(loadGenerationTasks()).toMatchObject([
    { ...part, id: 'request-1-1', resultIndex: 0, details: { 已保存路径: '/out/a', 结果序号: '1/2' } },
    { ...part, id: 'request-1-2', resultIndex: 1, details: { 已保存路径: '/out/b', 结果序号: '2/2' } },
  ]);
});

test.each<[string, Partial<GenerationTask>]>([
  ['is still being saved', { status: '保存部分失败' }],
  ['has no certain price yet', { details: { legacyImageSettlement: 'pending' } }],
  ['is of a model whose pictures stay together', { selectedClientModel: 'image_gpt' }],
  ['has one picture', { resultImages: ['orvx-local://a'] }],
])('a request stays whole that %s', (_, fields) => {
  upsertGenerationTask(aTask({ ...finished, ...fields }));
  splitFinishedTasks('domestic');
  expect(loadGenerationTasks()).toHaveLength(1);
});

test('a card that the user has closed does not come back as one for each picture', () => {
  upsertGenerationTask(aTask(finished));
  dismissTaskCard('request-1', currentAccountScope());
  splitFinishedTasks('domestic');
  expect([...dismissedTaskIds(currentAccountScope())]).toEqual(
    expect.arrayContaining(loadGenerationTasks().map(({ id }) => id)),
  );
});

test('pictures that were announced with their request are not announced again', async () => {
  vi.useFakeTimers();
  const stop = reportTasks();
  upsertGenerationTask(aTask(finished));
  await vi.advanceTimersByTimeAsync(1_000);
  splitFinishedTasks('domestic');
  await vi.advanceTimersByTimeAsync(1_000);
  expect(announcements().getState()).toMatchObject([{ text: '图片生成：已保存 2 张' }]);
  stop();
  vi.useRealTimers();
});
