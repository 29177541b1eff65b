import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { aTask } from '../../tasks/testing/aTask';
import { historyEntries, serverEntry } from './HistoryEntry';
import { mediaKind } from './historyFrame';

test.each<[boolean, Partial<GenerationTask>]>([
  [true, { page: 'white', title: '音频线_白底图' }],
  [false, { page: 'video', title: '杯子' }],
])('redo is offered: %s, whatever the product is called: %j', (isOffered, fields) => {
  openTestPage();
  expect(historyEntries([aTask(fields)], [])[0]?.offersRedo).toBe(isOffered);
});

test('a failed picture reads as failed until it has been made again', () => {
  openTestPage();
  const failed = aTask({ id: 'failed', status: '生成失败' });
  const again = aTask({ id: 'again', status: '已完成', details: { replaySourceTaskId: 'failed' } });
  const statusIn = (tasks: GenerationTask[]) => historyEntries(tasks, [])[0]?.cells.status;
  expect([statusIn([failed]), statusIn([failed, again])]).toEqual(['生成失败', '已重新生成']);
});

test('a saved video of a batch is a video, also when the service does not list it', () => {
  openTestPage();
  const regenerateRequest = { submitMethod: 'generation', payload: { workspace: 'video' } } as const;
  const [entry] = historyEntries([aTask({ page: 'batch', regenerateRequest })], []);
  expect(entry && mediaKind(entry, 'orvx-local://preview/L2E')).toBe('video');
});

test.each([
  ['https://cdn.test/a/1.png', 'image'],
  ['https://cdn.test/a/video.mp4?sign=1', 'video'],
  ['https://cdn.test/a/sound.mp3', 'audio'],
  ['https://cdn.test/a/1', 'video'],
])('%s of work that costs video points is shown as %s', (address, kind) => {
  openTestPage();
  const record = { task_id: 'canvastask', media_type: 'video' };
  expect(mediaKind(serverEntry(record, 0, 'domestic', ''), address)).toBe(kind);
});
