import { expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { aTask } from '../../tasks/testing/aTask';
import { historyEntries, serverEntry } from './HistoryEntry';
import { mediaKind } from './historyFrame';
import { isRecordOfMode } from './historyRows';

test.each<[boolean, Partial<GenerationTask>]>([
  [true, { page: 'white', title: '音频线_白底图' }],
  [false, { page: 'video', title: '杯子' }],
])('redo is offered: %s, whatever the product is called: %j', (isOffered, fields) => {
  openTestPage();
  expect(historyEntries([aTask(fields)], [])[0]?.offersRedo).toBe(isOffered);
});

test.each([
  [{ workspace: 'multi_image' }, 'both'],
  [{ task_id: 'foreign' }, 'both'],
  [{ workspace: 'multi_image', business_mode: 'cross' }, 'crossBorder'],
  [{ task_type: 'xiaohongshu_note' }, 'domestic'],
  [{ workspace: '数字人口播', task_name: '数字人视频' }, 'domestic'],
  [{ feature_key: 'ecommerce_set', workspace: 'multi_image' }, 'domestic'],
])('the record %j is listed in the history of: %s', (record, market) => {
  const listing = (['domestic', 'crossBorder'] as const).filter((mode) => isRecordOfMode(record, mode));
  expect(listing).toEqual(market === 'both' ? ['domestic', 'crossBorder'] : [market]);
});

test('the analysis of an image set is not called a picture', () => {
  const facts = { client_request_id: 'ecommerce-set-analyze-1', task_type: 'ecommerce_set', output_count: 0 };
  const record = { ...facts, task_name: '图片生成', status: 'completed' };
  expect(serverEntry(record, 0, 'domestic', '')).toMatchObject({
    title: '商品套图分析',
    cells: { name: '商品套图分析', status: '分析完成' },
  });
});

test('a failed picture reads as failed until it has been made again', () => {
  openTestPage();
  const failed = aTask({ id: 'failed', status: '生成失败' });
  const again = aTask({ id: 'again', status: '已完成', details: { replaySourceTaskId: 'failed' } });
  const statusIn = (tasks: GenerationTask[]) =>
    historyEntries(tasks, []).find(({ task }) => task === failed)?.cells.status;
  expect([statusIn([failed]), statusIn([failed, again])]).toEqual(['生成失败', '已重新生成']);
});

test('one list by the time of ordering, as far back as the records were read', () => {
  openTestPage();
  const at = (hour: number, minute = 0) => new Date(Date.UTC(2026, 0, 5, hour, minute)).toISOString();
  const task = (id: string, createdAt: string, more = {}) => aTask({ id, taskId: id, createdAt, ...more });
  const tasks = [
    task('press-2', at(9)),
    task('press-1', at(9)),
    task('clock set back', at(2)),
    task('part-1', at(1), { taskId: 'four pictures' }),
    task('part-2', at(1), { taskId: 'four pictures' }),
    task('never sent', at(8), { taskId: undefined }),
    task('ended late', at(11), { details: { outfitOriginalCreatedAt: at(7) } }),
    task('older than the records', at(5)),
  ];
  const records = [
    { task_id: 'four pictures', created_at: at(13) },
    { task_id: 'clock set back', created_at: at(12) },
    { task_id: 'pose', created_at: '2026-01-05 18:00:00' },
    { task_id: 'press-1', created_at: at(9, 10) },
    { task_id: 'another device', created_at: at(9, 5) },
    { task_id: 'last read', created_at: at(6) },
  ].map((record, position) => serverEntry(record, position, 'domestic', ''));
  const shown = (readSince?: number) =>
    historyEntries(tasks, records, readSince).map(({ key }) => key.replace(/^\w+-/, ''));
  const read = [
    'part-1',
    'part-2',
    'clock set back',
    'pose',
    'press-2',
    'press-1',
    'another device',
    'never sent',
    'ended late',
    'last read',
  ];
  expect(shown(Date.parse(at(6)))).toEqual(read);
  expect(shown()).toEqual([...read, 'older than the records']);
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
