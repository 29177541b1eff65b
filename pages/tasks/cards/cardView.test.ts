/*
 * Checks what a card says and offers for a task: its state, message, actions, facts, progress and
 * frame overlay. `aTask` turns a few fields into a task, and `cardView` combines it with a place,
 * by default the `workspace` below. The large table covers the outcomes of a request, one row
 * each; the tests after it cover rules that need two views or a single property. Expected texts
 * are written out in full, so a change of wording in the card modules has to be repeated here.
 */
import { beforeEach, expect, test } from 'vitest';
import { beginAccountScope } from '../../base/accountScope';
import type { GenerationTask } from '../records/GenerationTask';
import type { TaskStatus } from '../records/requestStage';
import { aTask } from '../testing/aTask';
import type { CardPlace } from './cardActions';
import { cardView } from './cardView';

// `void` drops the return value, since vitest would run a function returned from `beforeEach` as
// cleanup.
beforeEach(() => void beginAccountScope({ actor_user_id: 1 }));

/**
 * The most permissive place: with both flags true, a task that has ended can offer regeneration
 * without a refusal. Rows override single fields of it.
 */
const workspace: CardPlace = {
  appearance: 'workspace',
  images: [],
  canRegenerate: true,
  isReplayable: true,
};

/**
 * Keeps the order of the actions and puts the primary one in brackets. A refusal leaves no trace
 * here, so a disabled 重新生成 reads like an enabled one.
 */
const labels = (task: GenerationTask, place: Partial<CardPlace> = {}) =>
  cardView(task, { ...workspace, ...place })
    .actions.map(({ label, isKey }) => (isKey ? `[${label}]` : label))
    .join(' ');

/**
 * One picture is enough to replace 查看详情 by 查看 and 详情, and to add the save action.
 */
const picture = { images: ['orvx-local://preview/a'] };
/**
 * The `imageq_` prefix together with 'support_required' makes `reviewState` answer 'checking'
 * instead of 'stopped'. The two rows that spread this differ by page, and so in word and message.
 */
const queued = {
  taskId: 'imageq_1',
  status: '任务回执待核对',
  generationSubmissionState: 'support_required',
} as const;

/** The texts and actions of a card for each outcome of a request. */
test.each<[string, Partial<GenerationTask>, string, string, string, Partial<CardPlace>?]>([
  [
    'at work',
    { taskId: 'image_1', status: '生成中', message: '任务已受理' },
    'working 生成中',
    '任务已受理',
    '查看详情',
  ],
  ['being saved', { taskId: 'image_1', status: '保存中' }, 'working 保存中', '', '查看 详情 保存', picture],
  [
    'saved',
    { status: '已完成', details: { 已保存路径: '/a' } },
    'success 生成完成',
    '',
    '查看 详情 保存 重新生成',
    picture,
  ],
  [
    'a saved pose',
    { page: 'pose_generation', status: '已完成', details: { 已保存路径: '/a' } },
    'success 生成完成',
    '',
    '查看 详情 另存为 重新生成',
    picture,
  ],
  [
    'one picture of a partial result',
    { status: '部分完成', outputCount: '1', resultIndex: 1, message: '部分成功：成功 2/4 张，已自动保存' },
    'warning 部分完成',
    '部分成功：成功 2/4 张，已自动保存',
    '查看 详情 保存 重新生成',
    picture,
  ],
  [
    'a failed poll',
    { taskId: 'image_1', status: '生成中', message: '服务端连接波动，正在重试（1/400）' },
    'working 生成中',
    '服务端连接波动，正在重试（1/400）',
    '查看详情',
  ],
  [
    'a summary',
    { status: '已完成', details: { taskRole: 'split_summary' } },
    'success 生成完成',
    '',
    '查看详情',
  ],
  [
    'done, not known to be saved',
    { status: '已完成' },
    'success 生成完成',
    '',
    '查看 详情 保存 重新生成',
    picture,
  ],
  [
    'some pictures missing',
    {
      taskId: 'image_1',
      status: '已完成',
      outputCount: '4',
      generationOriginalResultImages: ['a', 'b', 'c'],
    },
    'warning 部分完成',
    '',
    '查看 详情 保存 重新生成',
    picture,
  ],
  [
    'made but not saved: saving comes first',
    { taskId: 'image_1', status: '保存失败', message: '磁盘空间不足' },
    'error 保存失败',
    '磁盘空间不足，请清理空间或重新选择目录',
    '[重新保存] 查看 详情 重新生成',
    picture,
  ],
  [
    'failed, free of charge',
    { taskId: 'image_1', status: '生成失败', chargedPoints: '0', message: '内容未通过审核。' },
    'error 生成失败',
    '内容未通过审核，未扣点',
    '[重新生成] 查看详情',
  ],
  [
    'refused for its price',
    { status: '提交失败', chargedPoints: '0', message: '额度不足或扣点校验未通过' },
    'error 生成失败',
    '额度不足或扣点校验未通过，未扣点',
    '[重新生成] 查看详情',
  ],
  [
    'failed, and only the form can make it again',
    { status: '生成失败', message: '内容未通过审核' },
    'error 生成失败',
    '内容未通过审核',
    '[查看详情] 重新生成',
    { isReplayable: false },
  ],
  [
    'failed during the upload: there is nothing to make again',
    { status: '提交失败', chargedPoints: '0', message: '素材上传失败，请检查网络后重试' },
    'error 生成失败',
    '素材上传失败，请检查网络后重试，未扣点',
    '[查看详情]',
    { isReplayable: false },
  ],
  [
    'failed, and made again since',
    { taskId: 'image_1', status: '生成失败', message: '内容未通过审核' },
    'neutral 已重新生成',
    '',
    '查看详情',
    { isMadeAgain: true },
  ],
  [
    'failed before it was sent',
    { status: '准备失败', generationSubmissionState: 'unconfirmed', message: '服务内部出错。' },
    'error 生成失败',
    '服务内部出错，未扣点',
    '[重新生成] 查看详情',
  ],
  [
    'refunded after a time-out',
    {
      taskId: 'imageq_1',
      status: '生成失败',
      chargedPoints: '0',
      details: { legacyLastConfirmedStatus: 'timeout_refunded' },
    },
    'error 生成失败，已退款',
    '实扣 0 点。',
    '[重新生成] 查看详情',
  ],
  [
    'failed without a reason',
    { status: '生成失败', message: '生成失败', chargedPoints: '0' },
    'error 生成失败',
    '未扣点',
    '[重新生成] 查看详情',
  ],
  [
    'waiting on a page of many products',
    { page: 'white', status: '报价变化', generationSubmissionState: 'quote_changed' },
    'warning 价格已更新',
    '',
    '[查看详情]',
  ],
  [
    'perhaps sent',
    { status: '提交状态待核对', generationSubmissionState: 'unknown' },
    'working 提交待确认',
    '尚未取得任务号，系统会继续检查原请求，请勿重复提交',
    '查看详情',
  ],
  [
    'perhaps sent, and unknown to the service',
    {
      status: '等待恢复',
      generationSubmissionState: 'unknown',
      details: { legacyLookupEvidence: 'not_found' },
    },
    'neutral 请求未送达',
    '服务端没有收到原请求，未扣点；可以重新生成',
    '[查看详情] 重新生成',
  ],
  [
    'lost sight of',
    { taskId: 'image_1', status: '查询原任务失败' as TaskStatus },
    'working 正在恢复连接',
    '',
    '查看详情',
  ],
  [
    'asked again later',
    { taskId: 'image_1', status: '状态查询暂缓' },
    'working 结果待确认',
    '暂未取得结果，任务已保留',
    '查看详情',
  ],
  [
    'under review on the image page',
    { ...queued, chargedPoints: '2' },
    'working 生成中',
    '已预扣 2，正在查询原任务结果',
    '查看详情',
  ],
  [
    'under review on other pages',
    { ...queued, page: 'hot_clone', chargedPoints: '-1' },
    'working 回执待核对',
    '预扣情况以服务端记录为准，原任务已保留，结果待确认，请勿重复生成',
    '查看详情',
  ],
  [
    'a matter for support',
    { status: '结果待确认', generationSubmissionState: 'support_required', message: '请联系客服' },
    'neutral 结果待核查',
    '请联系客服',
    '[查看详情]',
  ],
  [
    'never found',
    {
      status: '提交已停止等待',
      generationSubmissionState: 'support_required',
      details: { legacyLookupTerminal: 'outcome_unknown', legacyLookupEvidence: 'not_found' },
    },
    'neutral 请求未送达',
    '服务端没有收到原请求，未扣点；可以重新生成',
    '[查看详情] 重新生成',
  ],
  [
    'waiting for its user',
    { status: '待确认报价', generationSubmissionState: 'unconfirmed', message: '尚未提交，没有扣点' },
    'warning 等待继续生成',
    '尚未提交，没有扣点',
    '[查看详情]',
  ],
  [
    'given up in time',
    { status: '已取消生成', generationSubmissionState: 'unconfirmed', generationRoute: 'v2' },
    'neutral 已取消生成',
    '',
    '查看详情',
  ],
  [
    'an outfit that a restart found unsent',
    { page: 'outfit_batch', status: '已取消生成', generationSubmissionState: 'unconfirmed' },
    'neutral 已取消生成',
    '',
    '查看详情 重新生成',
  ],
])('%s', (_, fields, state, message, actions, place = {}) => {
  // Rows without a sixth entry are viewed in the plain workspace.
  const view = cardView(aTask(fields), { ...workspace, ...place });
  // Tone and word are compared together because one can depend on the other: a finished task whose
  // word equals its stored status, such as 部分完成, turns from 'success' to 'warning'.
  expect(`${view.tone} ${view.word}`).toBe(state);
  // Failures that cost nothing get 未扣点 appended: "内容未通过审核。" loses its full stop and becomes
  // "内容未通过审核，未扣点". A message that only repeats the word is dropped first, which leaves 未扣点 alone.
  expect(view.message).toBe(message);
  // With `isReplayable` false, a failed task can keep 重新生成, but with a refusal, so the key passes
  // to the next useful action: "[查看详情] 重新生成". The failed upload loses the action altogether,
  // having no stored request, no task id and a charge of '0'.
  expect(labels(aTask(fields), place)).toBe(actions);
});

// 'unknown' is among the open submissions, so although the step is 'done', `isReplayable` alone
// decides here whether the request counts as settled.
test('a submission that was left open is offered again only when its stored end proves it over', () => {
  const task = aTask({ taskId: 'v2_1', status: '已完成', generationSubmissionState: 'unknown' });
  expect(labels(task, picture)).toContain('重新生成');
  expect(labels(task, { ...picture, isReplayable: false })).not.toContain('重新生成');
});

test('cards lead with the picture on workspaces, and list all facts elsewhere', () => {
  // Has a count, a price, a model and a resolution, so that each view below shows by omission what
  // it leaves out.
  const task = aTask({
    taskId: 'image_8f2a41c7',
    status: '已完成',
    outputCount: '4',
    chargedPoints: '2.50',
    selectedClientModel: 'image_nanoBanana2_1',
    regenerateRequest: { submitMethod: 'generation', payload: { resolution: '2K' } },
  });
  // Beside a picture the wall keeps to model and count, and doesn't show the state.
  const wall = cardView(task, { ...workspace, ...picture });
  expect([wall.isStateShown, wall.lines]).toEqual([false, ['Vessa2.1 · 4 张']]);
  // `appearance` has to be overridden with undefined, since the spread brings in 'workspace'. The
  // full list adds the last six characters of the task id and writes '2.50' as 2.5.
  const plain = cardView(task, { ...workspace, ...picture, appearance: undefined });
  expect([plain.isStateShown, plain.lines]).toEqual([
    true,
    ['任务尾号 2a41c7', '4 张 · Vessa2.1 · 2K · 2.5 点'],
  ]);
  // A white-background card without pictures is terse: it names what was asked for, and omits the
  // count and the price although the task has both.
  const asked = cardView({ ...task, page: 'white', status: '生成中', details: { 比例: '1:1' } }, workspace);
  expect(asked.lines).toEqual(['Vessa2.1 · 1:1 · 2K']);
});

// The stored value is 140 in all three cases, so the differences come from the task id and the
// status.
test('a percentage is shown only while it is recent', () => {
  const progress = (fields: Partial<GenerationTask>) =>
    cardView(aTask({ progress: 140, ...fields }), workspace).progress;
  // Values above 100 are capped.
  expect(progress({ taskId: 'image_1', status: '生成中' })).toBe(100);
  expect(progress({ status: '提交中' })).toBeUndefined();
  // A task id isn't enough: while the request waits to be recovered, the stored percentage is
  // withheld.
  expect(progress({ taskId: 'image_1', status: '等待恢复' })).toBeUndefined();
});

test('a request without a task id can be named to support', () => {
  // Turns the facts into an object keyed by label; a third entry, the text to copy, is ignored.
  const facts = (fields: Partial<GenerationTask>) =>
    Object.fromEntries(cardView(aTask({ id: 'poster-1766730000000-abcd', ...fields }), workspace).facts);
  // With no task id to quote, the record's own id takes its place.
  expect(facts({ status: '等待恢复', generationSubmissionState: 'unknown' }).请求编号).toBe(
    'poster-1766730000000-abcd',
  );
  // This task has no task id either, but it is finished, so the row is left out.
  expect(facts({ status: '已完成' })).not.toHaveProperty('请求编号');
});

// Each status needs its own sign on a pose card. 结果待核查 becomes 'review' here because the row has
// no 'submission_unknown' confirmation, with which the card would still be checking. A finished
// task has no overlay.
test.each<[Partial<GenerationTask>, string | undefined]>([
  [{ taskId: 'image_1', status: '生成中' }, 'busy 图片处理中'],
  [{ status: '提交失败' }, 'failed 提交失败'],
  [{ status: '已取消生成' }, 'cancelled 已取消生成'],
  [{ taskId: 'image_1', status: '结果待核查' }, 'review 需人工核查'],
  [{ taskId: 'image_1', status: '已完成' }, undefined],
])('the frame of the pose card %j shows %s', (fields, shown) => {
  const { overlay } = cardView(aTask({ page: 'pose_generation', ...fields }), workspace);
  // The `&&` lets a missing overlay through as undefined, which is what the last row expects.
  expect(overlay && `${overlay.sign} ${overlay.text}`).toBe(shown);
});
