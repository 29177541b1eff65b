import { beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import type { GenerationTask } from '../../tasks/records/GenerationTask';
import {
  loadGenerationTasks,
  upsertGenerationTask,
  writeGenerationTasks,
} from '../../tasks/records/generationTaskStore';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { REQUEST_NOT_FOUND } from '../../tasks/records/requestStage';
import { aTask } from '../../tasks/testing/aTask';
import { nextPress } from './nextPress';
import { PictureOutcomes } from './PictureOutcomes';

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse(AFTER) });
  openTestPage();
});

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
        return aTask({
          id: entry,
          status: status as TaskStatus,
          createdAt,
          updatedAt: createdAt,
          details: { pictureKey },
        });
      }),
  );

/** Earlier records are stored when the sources are chosen; the others come after that. */
function picturesOf(tasks: GenerationTask[], journal: GenerationTask[] = []) {
  const outcomes = new PictureOutcomes('multi_image', 'domestic');
  writeGenerationTasks(tasks.filter(({ updatedAt }) => updatedAt === BEFORE));
  outcomes.sourcesChosen();
  return outcomes.of(['a', 'b', 'c'], (source) => source, tasks, journal);
}

const press = (tasks: GenerationTask[], requests: GenerationTask[] = [], journal = requests) => {
  const { sources, isUnderWay, isContinued, count } = nextPress(picturesOf(tasks, journal), requests);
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

test.each<Partial<GenerationTask>>([
  {
    status: '提交已停止等待',
    generationSubmissionState: 'support_required',
    details: { legacyLookupEvidence: 'not_found' },
  },
  { status: '等待恢复', generationSubmissionState: 'unknown', message: REQUEST_NOT_FOUND },
])(
  'what ended after its photo was chosen is there; what never reached the service is missing: %j',
  (lost) => {
    const made = tasksOf('c:已完成', 'a:已完成').map((task) => ({ ...task, updatedAt: AFTER }));
    const task = aTask({ ...lost, details: { ...lost.details, pictureKey: 'b' } });
    expect(press([...made, task])).toEqual({ sends: 'b', count: 1 });
  },
);

test.each([
  ['a:已完成 b:提交失败 c:保存失败', '本次只生成 1 张，其余 2 张不重复生成'],
  ['a:已完成 b:已完成 c:保存失败', '其中 1 张已提交过，可在任务卡片中保存或核查；再次生成会重新扣点'],
  ['a:已完成 b:已完成 c:已完成', ''],
  ['a:生成中 b:已完成 c:保存失败', ''],
])('%s: the note says what the next click skips or charges again', (words, note) => {
  const pictures = picturesOf(tasksOf(words));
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

/** A form of the test's own sources; `press` stores a request with this status for each one that is sent. */
function openForm(sources: string[]) {
  const outcomes = new PictureOutcomes('multi_image', 'domestic');
  const release = outcomes.retain();
  outcomes.sourcesChosen();
  let requests = 0;
  const next = (keyOf = (source: string) => source) =>
    nextPress(outcomes.of(sources, keyOf, loadGenerationTasks(), []), []);
  const press = (statusOf: (source: string) => TaskStatus) => {
    const sent = next().sources;
    outcomes.pressed();
    for (const pictureKey of sent) {
      upsertGenerationTask(
        aTask({ id: `r${++requests}`, status: statusOf(pictureKey), details: { pictureKey } }),
      );
    }
    return sent;
  };
  return { next, press, release };
}

test('neither count nor age drops an outcome while its source is in the form', () => {
  const form = openForm(Array.from({ length: 125 }, (_, place) => `p${place}`));
  expect(form.press((source) => (source === 'p124' ? '提交失败' : '已完成'))).toHaveLength(125);
  // The user changes a value for three days, and takes the change back.
  form.next((source) => `${source} changed`);
  vi.advanceTimersByTime(72 * 3_600_000);
  upsertGenerationTask(aTask({ id: 'other', page: 'poster' }));
  expect(form.press(() => '已完成')).toEqual(['p124']);
  // All are made anew; the records that they replace may go.
  expect(form.press(() => '已完成')).toHaveLength(125);
  expect(loadGenerationTasks()).toHaveLength(125);
  form.release();
  upsertGenerationTask(aTask({ id: 'later' }));
  expect(loadGenerationTasks()).toHaveLength(120);
});

test('a clock that is set back hides no outcome', () => {
  const form = openForm(['a', 'b', 'c']);
  form.press((source) => (source === 'a' ? '已完成' : '提交失败'));
  vi.setSystemTime(Date.parse(AFTER) - 8 * 3_600_000);
  expect(form.press((source) => (source === 'b' ? '已完成' : '提交失败'))).toEqual(['b', 'c']);
  expect(form.next().sources).toEqual(['c']);

  vi.setSystemTime(Date.parse(AFTER) - 16 * 3_600_000);
  const now = new Date().toISOString();
  const details = { pictureKey: 'c', replaySourceTaskId: 'r5' };
  upsertGenerationTask(aTask({ id: 'regenerated', status: '已完成', createdAt: now, details }));
  expect(form.next().sources).toEqual(['a', 'b', 'c']);
});
