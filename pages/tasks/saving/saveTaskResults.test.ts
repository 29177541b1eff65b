/*
 * Runs saveTaskResults against a fake host that can refuse chosen paths or links, then checks the
 * stored record. The record must be stored first, as the outcome is patched into it by id.
 */
import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { storedTask, upsertGenerationTask } from '../records/generationTaskStore';
import { aTask } from '../testing/aTask';
import { fakeSaving } from '../testing/fakeSaving';
import { saveTaskResults } from './saveTaskResults';

// Three slots, two noted paths: the trailing newline is the empty third. Only the first changes,
// to `1-1.png`; the refused third stays empty.
test('a moved file of an incomplete set is written again, and the record knows the new one', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const details = { 保存目录: '/out', 已保存路径: '/out/a.png\n/out/b.png\n' };
  const task = aTask({ id: 'set', status: '保存部分失败', outputDir: '/out', details });
  upsertGenerationTask(task);
  const images = [1, 2, 3].map((place) => `https://results.example/${place}.png`);
  fakeSaving().refuse('/out/a.png', images[2] ?? '');
  await saveTaskResults(task, {}, images);
  expect(storedTask('set')?.details).toMatchObject({ 已保存路径: '/out/1-1.png\n/out/b.png\n' });
});

// Each save rereads the record, so it starts from the message and status that the last one left.
// The generation failure stays in front while the save notice behind it is replaced, not added to.
test('pictures of a failed request that the user saved and deleted are written again', async () => {
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  const task = aTask({ status: '生成失败', message: '部分图片生成失败', outputDir: '/out' });
  upsertGenerationTask(task);
  const { saved, refuse } = fakeSaving();
  const images = ['https://results.example/1.png'];
  const save = () => saveTaskResults(storedTask(task.id) ?? task, {}, images, { byUser: true });
  refuse('/out');
  await save();
  expect(storedTask(task.id)?.message).toMatch(/^部分图片生成失败；本地保存失败：无法创建保存目录/);
  refuse();
  await save();
  refuse(...saved);
  expect(await save()).toMatchObject({ complete: true, savedPaths: ['/out/3-1.png'] });
  expect(storedTask(task.id)?.message).toBe('部分图片生成失败；已自动保存 1 张图片');
});
