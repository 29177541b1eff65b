import { expect, test } from 'vitest';
import { aTask } from '../testing/aTask';
import type { GenerationTask } from './GenerationTask';
import { REPEATING, type RequestStage, stageOf, type TaskStatus } from './requestStage';

const notFound = { legacyLookupTerminal: 'outcome_unknown', legacyLookupEvidence: 'not_found' };

test.each<[RequestStage, Partial<GenerationTask>]>([
  ['preparing', { status: '上传素材', generationSubmissionState: 'unconfirmed' }],
  ['preparing', { status: '提交中', generationSubmissionState: 'unconfirmed' }],
  ['waiting', { status: '待确认报价', generationSubmissionState: 'unconfirmed' }],
  ['waiting', { status: '准备失败', generationSubmissionState: 'unconfirmed' }],
  ['waiting', { status: '报价变化', generationSubmissionState: 'quote_changed' }],
  // Whatever a card says: the service may have charged it.
  ['unanswered', { status: '提交中', generationSubmissionState: 'unknown' }],
  ['unanswered', { status: '生成失败', generationSubmissionState: 'unknown' }],
  ['unanswered', { status: '已取消生成', generationSubmissionState: 'unknown' }],
  ['missing', { status: '等待恢复', generationSubmissionState: 'unknown', details: notFound }],
  ['missing', { status: '提交已停止等待', generationSubmissionState: 'support_required', details: notFound }],
  ['running', { status: '等待恢复', generationSubmissionState: 'unknown', taskId: 'v2_1' }],
  ['running', { status: '状态查询暂不可用', generationSubmissionState: 'unknown', taskId: 'image_1' }],
  ['running', { status: '等待恢复', details: notFound, taskId: 'image_1' }],
  ['saving', { status: '待保存结果', generationSubmissionState: 'unknown', taskId: 'v2_1' }],
  ['unsaved', { status: '保存部分失败', taskId: 'image_1' }],
  ['saved', { status: '部分完成', generationSubmissionState: 'unknown', taskId: 'v2_1' }],
  ['failed', { status: '生成失败', generationSubmissionState: 'unknown', taskId: 'v2_1' }],
  ['failed', { status: '提交失败' }],
  ['failed', { status: '等待恢复', generationSubmissionState: 'rejected', details: notFound }],
  [
    'failed',
    {
      status: '提交已停止等待',
      generationSubmissionState: 'support_required',
      details: { legacyLookupTerminal: 'failed_pre_upstream' },
    },
  ],
  ['cancelled', { status: '已取消生成', generationSubmissionState: 'unconfirmed' }],
  ['review', { status: '任务回执待核对', generationSubmissionState: 'support_required', taskId: 'imageq_1' }],
  ['review', { status: '结果待核查', generationSubmissionState: 'unknown', taskId: 'image_1' }],
  ['review', { status: '结果待确认', generationSubmissionState: 'support_required' }],
])('%s: %j', (stage, fields) => {
  expect(stageOf(aTask(fields))).toBe(stage);
});

test.each([
  ['查询原任务失败', 'running'],
  ['原图保存失败', 'unsaved'],
  ['timeout_refunded', 'failed'],
  ['未完成', 'failed'],
  ['success', 'saved'],
  ['生成第 2 张', 'running'],
])('the earlier word %s is understood as %s', (status, stage) => {
  expect(stageOf(aTask({ taskId: 'image_1', status: status as TaskStatus }))).toBe(stage);
});

test('a picture is ordered again without asking only when no other request can bring it', () => {
  const anew = Object.entries(REPEATING).filter(([, means]) => means === 'anew');
  expect(anew.map(([stage]) => stage)).toEqual(['waiting', 'missing', 'failed', 'cancelled']);
});
