import { beforeEach, expect, test } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import { aTask } from '../../tasks/testing/aTask';
import { askedPictures, nextPress } from './nextPress';

beforeEach(() => void openTestPage());

const CHOSEN_AT = '2026-12-26T08:00:00.000Z';
const BEFORE = '2026-12-26T07:00:00.000Z';
const AFTER = '2026-12-26T09:00:00.000Z';

/** The requests for a, b and c so far, as "a:已完成". An earlier one was made before the photos were chosen. */
const tasksOf = (words: string, earlier = '') =>
  [words, earlier].flatMap((text, time) =>
    text
      .split(' ')
      .filter(Boolean)
      .map((entry) => {
        const [pictureKey = '', status] = entry.split(':');
        const createdAt = time === 0 ? AFTER : BEFORE;
        return aTask({ id: entry, status, createdAt, updatedAt: createdAt, details: { pictureKey } });
      }),
  );

const press = (tasks: GenerationTask[], requests: GenerationTask[] = [], journal = requests) => {
  const pictures = askedPictures(['a', 'b', 'c'], (source) => source, CHOSEN_AT, tasks, journal);
  const { sources, isUnderWay, isContinued, count } = nextPress(pictures, requests);
  return { sends: isUnderWay ? 'nothing' : isContinued ? 'the prepared' : sources.join(''), count };
};

test.each([
  ['nothing was asked for yet', '', '', 'abc', 3],
  ['all are being made', 'a:生成中 b:等待恢复 c:保存中', '', 'nothing', 3],
  ['one was refused', 'a:生成中 b:提交失败 c:已完成', '', 'b', 1],
  ['all are made', 'a:已完成 b:已完成 c:已完成', '', 'abc', 3],
  ['one is made and not saved', 'a:提交失败', 'b:保存失败 c:结果待核查', 'a', 1],
  ['nothing more will come', 'a:已完成 b:保存失败 c:结果待核查', '', 'abc', 3],
  ['all were made before they were chosen', '', 'a:已完成 b:已完成 c:提交失败', 'abc', 3],
  ['one is still being made for an earlier press', '', 'a:已完成 b:生成中 c:已完成', 'ac', 2],
  ['the last try counts', 'b:已完成 a:已完成 c:已完成', 'a:提交失败', 'abc', 3],
])('a press when %s', (_, words, earlier, sends, count) => {
  expect(press(tasksOf(words, earlier))).toEqual({ sends, count });
});

test('what ended after its photo was chosen is there; what never reached the service is missing', () => {
  const made = tasksOf('c:已完成', 'a:已完成').map((task) => ({ ...task, updatedAt: AFTER }));
  const lost = aTask({
    status: '提交已停止等待',
    generationSubmissionState: 'support_required',
    details: { pictureKey: 'b', legacyLookupEvidence: 'not_found' },
  });
  expect(press([...made, lost])).toEqual({ sends: 'b', count: 1 });
});

test.each([
  ['a:已完成 b:提交失败 c:保存失败', '本次只生成 1 张，其余 2 张不重复生成'],
  ['a:已完成 b:已完成 c:保存失败', '其中 1 张已提交过，可在任务卡片中保存或核查；再次生成会重新扣点'],
  ['a:已完成 b:已完成 c:已完成', ''],
  ['a:生成中 b:已完成 c:保存失败', ''],
])('%s: the user hears what the next press leaves out, or pays again', (words, note) => {
  const pictures = askedPictures(['a', 'b', 'c'], (source) => source, CHOSEN_AT, tasksOf(words), []);
  expect(nextPress(pictures, []).note).toBe(note);
});

test('a sent request counts also while full storage has no room for its card', () => {
  const sent = tasksOf('b:生成中').map((task) => ({ ...task, taskId: 'v2_b' }));
  expect(press(tasksOf('a:已完成 c:已完成', 'b:生成失败'), [], sent)).toEqual({ sends: 'nothing', count: 3 });
});

test.each([
  ['prepared requests are continued', ['unconfirmed', 'quote_changed'], 'the prepared', 2],
  ['but not beside those that have left', ['unconfirmed', 'unknown'], 'nothing', 3],
] as const)('of the newer model, %s', (_, states, sends, count) => {
  const requests = states.map((generationSubmissionState) => aTask({ generationSubmissionState }));
  expect(press([], requests)).toEqual({ sends, count });
});
