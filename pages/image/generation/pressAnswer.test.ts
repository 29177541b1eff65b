import { expect, test } from 'vitest';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { aTask } from '../../tasks/testing/aTask';
import { pressAnswer } from './pressAnswer';
import { splitImageTask } from './splitImageTask';

const firstOfTwo = (outputCount: string) =>
  splitImageTask(aTask({ status: '已完成', outputCount, resultImages: ['a', 'b'] }))[0] ?? {};

test.each<[Partial<GenerationTask>, string, string]>([
  [
    { taskId: 'image_8f2a41', status: '生成中', message: '57%' },
    'working',
    '已提交，任务尾号 8f2a41，正在等待生成',
  ],
  [
    { status: '提交失败', message: '当前模型不支持所选分辨率', reason: 'refused' },
    'error',
    '生成失败，当前模型不支持所选分辨率',
  ],
  [{ status: '生成失败', message: '生成失败', chargedPoints: '0' }, 'error', '生成失败，未扣点'],
  [firstOfTwo('2'), 'success', '本地处理完成，已拆分为独立图片任务'],
  [firstOfTwo('4'), 'warning', '部分成功：成功 2/4 张，已自动保存'],
])('answers for task %#', (fields, tone, text) => {
  expect(pressAnswer(aTask(fields))).toMatchObject({ tone, text });
});
