import { expect, test } from 'vitest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { aTask } from '../../tasks/testing/aTask';
import { setErrorLines, setRecordView, shownSetImages } from './setRecordView';
import { summariseSet } from './summariseSet';

const url = (name: number | string) => `https://files.test/${name}.jpg`;
const record = (fields: Partial<GenerationTask>) =>
  aTask({ page: 'ecommerce_set_designer', taskId: undefined, ...fields });
const parent = record({ id: 's', generationBatchId: 's', outputCount: '3' });

function child(number: number, status: TaskStatus, fields: Partial<GenerationTask> = {}): GenerationTask {
  const hasImage = status === '已完成' || status === '保存失败';
  const made = hasImage && { resultImages: [url(number)], chargedPoints: '0.8' };
  const details = { 结果序号: `${number}/3` };
  return record({
    id: `s-${number}`,
    generationBatchId: 's',
    status,
    message: '',
    details,
    ...made,
    ...fields,
  });
}

const v2 = { generationRoute: 'v2', generationSubmissionState: 'unconfirmed' } as const;

test.each<[GenerationTask[], Partial<GenerationTask>, string]>([
  [
    [child(1, '已完成'), child(2, '已完成'), child(3, '已完成')],
    { status: '已完成', chargedPoints: '2.4' },
    'all_success',
  ],
  [[child(1, '已完成'), child(2, '保存失败'), child(3, '已完成')], { status: '保存失败' }, 'save_failed'],
  [
    [child(1, '已完成'), child(2, '等待恢复'), child(3, '生成失败')],
    { status: '生成中', progress: 77, message: '生成中，已完成 1/3 张' },
    'generating',
  ],
  [
    [child(3, '已完成'), child(2, '提交失败'), child(1, '已完成')],
    { status: '部分成功', message: '1 张失败，已保留成功图片', generationResultIndexes: [0, 2] },
    'partial_success',
  ],
  // The second was made days ago, by a request that has expired.
  [[child(1, '已完成'), child(3, '等待恢复')], { message: '生成中，已完成 2/3 张' }, 'generating'],
  [[child(1, '已完成'), child(3, '已完成')], { status: '已完成', message: '全部生成完成' }, 'all_success'],
  [
    [1, 2, 3].map((number) => child(number, '待确认报价', v2)),
    { status: '待确认报价', progress: 30 },
    'idle',
  ],
  [
    [1, 2, 3].map((number) =>
      child(number, '生成失败', { message: '模型繁忙', reason: 'other', chargedPoints: '0' }),
    ),
    { message: '模型繁忙，未扣点' },
    'generation_failed',
  ],
  [[1, 2, 3].map((number) => child(number, '已取消生成', v2)), { status: '已取消生成' }, 'generation_failed'],
  [
    [1, 2, 3].map((number) => child(number, '生成失败', { message: '余额不足', reason: 'points' })),
    { message: '余额不足', reason: 'points' },
    'generation_failed',
  ],
])('summary %#', (children, changes, phase) => {
  expect(summariseSet(parent, children)).toMatchObject({ changes, phase });
});

test('of two pictures for one image the newer is shown, also after the older was saved again', () => {
  const older = child(2, '已完成', { createdAt: '2026-01-01T00:00:00Z', resultImages: [url('older')] });
  const newer = child(2, '已完成', { id: 'again', createdAt: '2026-01-02T00:00:00Z' });
  expect(summariseSet(parent, [older, newer]).results[2]?.url).toBe(url(2));
});

test('deleting a child moves no image, and the set stays finished', () => {
  const children = [1, 2, 3].map((number) => child(number, '已完成'));
  const finished = { ...parent, ...summariseSet(parent, children).changes };
  const { changes, results } = summariseSet(finished, children.slice(1));
  expect(changes.status).toBe('已完成');
  expect(shownSetImages(results)).toEqual([1, 2, 3].map((number) => ({ number, url: url(number) })));
  expect(Object.keys(summariseSet(parent, children.slice(1)).results)).toEqual(['2', '3']);
});

const shown = (id: string, records: GenerationTask[]) =>
  setRecordView(records.find((task) => task.id === id) ?? parent, records, 'detail_page_set');

test('a child from the history is shown alone, in its own row', () => {
  const { results } = shown('s-3', [parent, child(1, '已完成'), child(3, '已完成')]);
  expect(shownSetImages(results)).toEqual([{ number: 3, url: url(3) }]);
});

test('a whole-set request of an earlier version names the image that it lacks', () => {
  const payload = { mode: 'main_image_set', items: [{ index: 1 }, { index: 2 }] };
  const whole = record({
    id: 'w',
    taskId: 'v2_1',
    status: '部分完成',
    outputCount: '2',
    regenerateRequest: { submitMethod: 'generation-v2', payload },
    resultImages: [url(2)],
    generationResultIndexes: [1],
  });
  const { results, phase, spec } = shown('w', [whole]);
  expect([phase, spec?.mode, shownSetImages(results)]).toEqual([
    'partial_success',
    'main_image_set',
    [{ number: 2, url: url(2) }],
  ]);
  expect(setErrorLines(results)).toEqual(['第 1 张：未返回可保存结果']);
});

test.each([
  [{}, { status: 'running', url: url(2) }],
  [{ index: 13 }, { status: 'succeeded', url: url(2) }],
  [{ results: [] }, { status: 'succeeded', url: url(2) }],
])(
  'a stored redo %j lies over its image only when it is valid, and keeps the old one meanwhile',
  (broken, result) => {
    const spec = { count: 3, mode: 'main_image_set', format: 'png', resolution: '1K' };
    const preview = JSON.stringify({ version: 1, index: 2, results: {}, groupId: 's', spec, ...broken });
    const redo = record({ id: 'r', details: { ecommerceRegenerationPreview: preview } });
    const redoChild = child(2, '生成中', { id: 'r-1', generationBatchId: 'r', taskId: 'image_2' });
    expect(shown('s', [parent, child(2, '已完成'), redo, redoChild]).results[2]).toMatchObject(result);
  },
);
