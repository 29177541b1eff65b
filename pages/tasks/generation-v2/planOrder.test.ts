import { beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { notePress } from '../../base/pressSeries';
import type { GenerationTask } from '../records/GenerationTask';
import {
  loadGenerationTasks,
  pageHistory,
  upsertGenerationTask,
  writeGenerationTasks,
} from '../records/generationTaskStore';
import { withRound } from '../records/pictureState';
import { RESULT_LOST, type TaskStatus } from '../records/requestStage';
import { BEING_SAVED } from '../records/unansweredRequests';
import { detailsAfterTry } from '../saving/detailsAfterTry';
import { aPendingRequest } from '../testing/aPendingRequest';
import { aTask } from '../testing/aTask';
import { MADE_BEFORE, notUnderWay, planOrder } from './planOrder';

const START = Date.parse('2026-12-26T09:00:00.000Z');
beforeEach(() => {
  vi.useFakeTimers({ now: START });
  openTestPage();
});

/** One press after the other, each as "a:已完成 b:提交失败". "lost" pictures are made, and the service doesn't give them. */
function tasksOf(presses: string[]): GenerationTask[] {
  let tasks: GenerationTask[] = [];
  for (const [press, words] of presses.entries()) {
    const made = words.split(' ').map((entry) => {
      const [pictureKey = '', word] = entry.split(':');
      const id = `${press}-${pictureKey}`;
      return word === 'lost'
        ? aTask({ id, status: '保存失败', details: { pictureKey, [RESULT_LOST]: 'yes' } })
        : aTask({ id, status: word as TaskStatus, details: { pictureKey } });
    });
    tasks = [...made.map((task) => withRound(task, tasks)), ...tasks];
  }
  return tasks;
}

test.each<[string, string[], string, string?]>([
  ['nothing was asked for yet', [], 'abc', ''],
  ['all are being made', ['a:生成中 b:提交中 c:保存中'], '', ''],
  ['one is looked up', ['a:生成中 b:等待恢复 c:保存中'], '', '正在确认原请求是否送达'],
  ['one was refused', ['a:生成中 b:提交失败 c:已完成'], 'b', '本次只生成 1 张，其余 2 张不重复生成'],
  ['all are made', ['a:已完成 b:已完成 c:已完成'], 'abc', '图片已生成过，再次生成会重新扣点'],
  ['one is made and not saved', ['a:提交失败 b:保存失败 c:结果待核查'], 'a'],
  [
    'nothing more will come',
    ['a:已完成 b:结果待核查 c:结果待核查'],
    'abc',
    '其中 2 张已提交过，可在任务卡片中保存或核查；再次生成会重新扣点',
  ],
  ['one waits for room on the disk', ['a:已完成 b:保存失败 c:已完成'], '', BEING_SAVED],
  ['one is lost and another missing', ['a:lost b:提交失败 c:已完成'], 'b'],
  ['one is lost and another under way', ['a:lost b:生成中 c:已完成'], ''],
  [
    'two are lost, and all others made',
    ['a:lost b:已完成 c:lost'],
    'ac',
    '部分图片已生成，但暂时无法保存；本次只重新生成这些图片，会重新扣点',
  ],
  ['all are lost', ['a:lost b:lost c:lost'], 'abc', '图片已生成，但暂时无法保存；再次生成会重新扣点'],
  ['the lost one was made again', ['a:lost b:已完成 c:已完成', 'a:已完成'], 'abc', MADE_BEFORE],
  ['one is still being made', ['a:已完成 b:生成中 c:已完成'], ''],
  ['one was made at the second try', ['a:已完成 b:提交失败 c:已完成', 'b:已完成'], 'abc'],
  ['one of the second copies failed', ['a:已完成 b:已完成 c:已完成', 'a:提交失败 b:已完成 c:已完成'], 'a'],
  ['the second copies were cancelled', ['a:已完成 b:已完成', 'a:已取消生成 b:已取消生成'], 'c'],
])('a press when %s', (_, presses, asked, note) => {
  const plan = planOrder(['a', 'b', 'c'], [], tasksOf(presses));
  expect({ asked: plan.asked.join(''), isUnderWay: plan.isUnderWay }).toEqual({
    asked,
    isUnderWay: asked === '',
  });
  if (note !== undefined) expect(plan.note).toBe(note);
});

test('a lost picture whose second order was refused is not missing, and is made once it can be had', () => {
  const tasks = tasksOf(['a:lost b:已完成', 'a:提交失败']);
  expect(planOrder(['a', 'b'], [], tasks)).toMatchObject({ asked: ['a'], isLost: true });
  const saved = tasks.map((task) => (task.id === '0-a' ? { ...task, status: '已完成' as const } : task));
  expect(planOrder(['a', 'b'], [], saved).note).toBe(MADE_BEFORE);
});

test.each<[TaskStatus, string | undefined]>([
  ['提交失败', undefined],
  ['生成中', '2'],
  ['已完成', '2'],
])('a picture ordered again after one %s is of round %s', (status, round) => {
  const details = { pictureKey: 'a' };
  const again = withRound(aTask({ id: 'again', details }), [aTask({ status, details })]);
  expect(again.details?.pictureRound).toBe(round);
});

test('an order makes up for the last one, which has failed, whatever else was ordered', () => {
  const order = (id: string, status: TaskStatus, details = {}) =>
    aTask({ id, status, outputCount: 3, details: { pictureKey: 'a', ...details } });
  const roundAfter = (...tasks: GenerationTask[]) =>
    withRound(order('again', '准备提交'), tasks).details?.pictureRound;
  const second = { pictureRound: '2' };
  expect(roundAfter(order('first', '生成中'), order('failed', '生成失败', second))).toBe('2');
  // A card has made one of the three pictures.
  const fromCard = order('one', '已完成', { replaySourceTaskId: 'failed' });
  expect(roundAfter(order('failed', '生成失败'), fromCard)).toBe(undefined);
});

test('requests that an earlier press left unsent are continued, whatever else is missing or on its way', () => {
  const entry = (id: string, fields = {}) => aPendingRequest({ id, details: { pictureKey: id }, ...fields });
  const sent = { generationSubmissionState: 'unknown', status: '提交中' } as const;
  const left = [entry('a'), entry('b'), entry('c', sent)];
  expect(planOrder(['a', 'b', 'c'], left, left)).toMatchObject({ asked: ['a', 'b'], isContinued: true });
  expect(planOrder(['a', 'b', 'd'], left, left)).toMatchObject({
    asked: ['a', 'b', 'd'],
    isContinued: false,
  });
  // With full storage, the card of a sent request can be out of date.
  expect(planOrder(['c'], left, [entry('c', { status: '待确认报价' })])).toMatchObject({ isUnderWay: true });
});

test('a press at the moment when the last picture is finished does not pay for all of them again', () => {
  const updatedAt = new Date(START).toISOString();
  const tasks = tasksOf(['a:已完成 b:已完成']).map((task) => ({ ...task, updatedAt }));
  const pressed = () => notUnderWay(planOrder(['a', 'b'], [], tasks).asked, [], tasks);
  expect(pressed()).toEqual([]);
  vi.setSystemTime(START + 3_000);
  expect(pressed()).toEqual(['a', 'b']);

  // Clicks that go on from before the end.
  vi.setSystemTime(START - 1_000);
  for (let click = 0; click < 5; click += 1) {
    notePress();
    vi.advanceTimersByTime(2_000);
  }
  expect(pressed()).toEqual([]);
  vi.advanceTimersByTime(2_000);
  notePress();
  expect(pressed()).toEqual(['a', 'b']);
});

const [lost, offline] = [true, undefined];
test.each([
  ['the service refuses it for ten minutes', [lost, lost, lost], 300_000, ['a']],
  ['the service refuses it, and then the network is down', [lost, lost, lost, offline], 300_000, ['a']],
  ['the network is down', [offline, offline, offline, offline], 300_000, []],
  ['the disk is full', [false, false, false], 300_000, []],
  ['the computer sleeps for a day between two tries', [lost, lost], 86_400_000, []],
])('a press, when a paid picture is not saved because %s', (cause, tries, pause, asked) => {
  let task = aTask({ id: cause, status: '保存失败', details: { pictureKey: 'a' } });
  for (const isLost of tries) {
    task = { ...task, details: detailsAfterTry(task, isLost) };
    vi.advanceTimersByTime(pause);
  }
  expect(planOrder(['a'], [], [task]).asked).toEqual(asked);
});

test('two photos that can not be told apart count once', () => {
  expect(planOrder(['a', 'a', 'b'], [], [])).toMatchObject({
    asked: ['a', 'b'],
    note: '本次只生成 2 张，其余 1 张不重复生成',
  });
  expect(planOrder(['a', 'a', 'b'], [], tasksOf(['a:已完成 b:已完成']))).toMatchObject({
    asked: ['a', 'b'],
    note: '图片已生成过，再次生成会重新扣点',
  });
});

test('pictures still count as made when the task list has dropped their records, for sixty days', () => {
  const keys = Array.from({ length: 150 }, (_, place) => `p${place}`);
  const made = keys.map((key) => aTask({ id: key, status: '已完成', details: { pictureKey: key } }));
  writeGenerationTasks(made);
  expect(loadGenerationTasks()).toHaveLength(120);
  const plan = () => planOrder([...keys, 'new'], [], pageHistory('multi_image', 'domestic'));
  expect(plan().asked).toEqual(['new']);
  expect(planOrder(['p140'], [], pageHistory('white', 'domestic')).note).toBe('');
  vi.setSystemTime(START + 61 * 24 * 3_600_000);
  upsertGenerationTask(aTask({ id: 'later' }));
  expect(plan().asked).toHaveLength(151);
});
