// @vitest-environment happy-dom
import { act, useCallback, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openTestPage } from '../../api/testing/openTestPage';
import { beginAccountScope } from '../../base/accountScope';
import { upsertGenerationTask } from '../../tasks/records/generationTaskStore';
import type { TaskStatus } from '../../tasks/records/requestStage';
import { aTask } from '../../tasks/testing/aTask';
import { rememberPress } from './lastPress';
import { useUnfinishedOrder } from './useUnfinishedOrder';

const place = ['white', 'domestic'] as const;
const first = { size: '2K', wish: '' };
const cups = { size: '4K', wish: '保温杯' };
const lamps = { size: '1K', wish: '台灯' };
const keysOf =
  (photos: string) =>
  ({ size, wish }: typeof first) =>
    [...photos].map((photo) => [size, wish, photo].join());

let page: ReturnType<typeof useForm>;
let root: Root;

function useForm() {
  const [settings, setSettings] = useState(first);
  const [photos, choose] = useState('');
  const keysWith = useCallback((then: typeof first) => keysOf(photos)(then), [photos]);
  const order = useUnfinishedOrder({ place, first, settings, keysWith, takeOver: setSettings });
  return { ...order, settings, choose, enter: (changes: object) => setSettings({ ...settings, ...changes }) };
}
function Form() {
  page = useForm();
  return null;
}

function make(settings: typeof first, photos: string, status: TaskStatus = '已完成'): void {
  for (const pictureKey of keysOf(photos)(settings))
    upsertGenerationTask(aTask({ id: pictureKey, page: 'white', status, details: { pictureKey } }));
}
const use = (step: () => void) =>
  act(async () => {
    vi.advanceTimersByTime(1_000);
    step();
  });
const accept = () => use(() => page.offer?.accept());
const state = () => [page.settings, page.offer?.label];

const OFFERED = '恢复设置只补其余';
const COMPLETE = '恢复设置';
const RESTORED = '改回';

/** Yesterday's order: two of the cups a, b and c were made. */
beforeEach(async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.useFakeTimers({ toFake: ['Date'] });
  openTestPage();
  beginAccountScope({ actor_user_id: 1 });
  rememberPress(place, cups, keysOf('abc'));
  make(cups, 'ab');
  vi.advanceTimersByTime(24 * 60 * 60_000);
  beginAccountScope({ actor_user_id: 1 });
  root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Form />));
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('an untouched form takes the settings over, keeps them for the next photos, and gives them back for good', async () => {
  await use(() => page.enter({ wish: '保温杯' }));
  await use(() => page.choose('c'));
  expect(state()).toEqual([cups, RESTORED]);
  await use(() => page.remember());
  await use(() => page.choose('d'));
  expect(state()).toEqual([cups, RESTORED]);
  await accept();
  expect(state()).toEqual([{ ...first, wish: '保温杯' }, undefined]);
  await use(() => page.choose('abc'));
  expect(state()).toEqual([{ ...first, wish: '保温杯' }, OFFERED]);
});

test.each([
  ['one photo that has failed among new ones', 'cdefg', first, undefined],
  ['those that exist among more new ones', 'abdefg', first, COMPLETE],
  ['half of the photos', 'cd', cups, RESTORED],
  ['all of them, though one was ordered alone since', 'abc', cups, RESTORED],
])('old settings are for old photos: %s', async (_, photos, settings, label) => {
  rememberPress(place, cups, keysOf('c'));
  await use(() => make(cups, 'c', '失败'));
  vi.advanceTimersByTime(24 * 60 * 60_000);
  beginAccountScope({ actor_user_id: 1 });
  await use(() => page.choose(photos));
  expect(state()).toEqual([settings, label]);
});

test('two photos that were tried with other settings do not hide five finished ones', async () => {
  rememberPress(place, cups, keysOf('cde'));
  await use(() => make(cups, 'cde'));
  rememberPress(place, lamps, keysOf('xy'));
  await use(() => make(lamps, 'x'));
  await use(() => page.choose('abcdexy'));
  expect(state()).toEqual([first, COMPLETE]);
  await accept();
  expect(page.settings).toEqual(cups);
});

test('restored settings that were changed back by hand do not return by themselves', async () => {
  await use(() => page.choose('a'));
  await use(() => page.enter(first));
  await use(() => page.choose('abc'));
  expect(state()).toEqual([first, OFFERED]);
});

test('photos of another unfinished order bring its own settings, until the user has changed something', async () => {
  rememberPress(place, lamps, keysOf('xy'));
  await use(() => page.choose('c'));
  await use(() => page.remember());
  await use(() => page.choose('x'));
  expect(state()).toEqual([lamps, RESTORED]);
  await use(() => page.enter({ wish: '雨伞' }));
  await use(() => page.choose('abc'));
  expect(state()).toEqual([{ ...lamps, wish: '雨伞' }, OFFERED]);
  await use(() => page.choose('y'));
  await accept();
  expect(state()).toEqual([{ ...first, wish: '雨伞' }, undefined]);
});

test('a few photos of another order do not hide that the settings are restored ones', async () => {
  rememberPress(place, lamps, keysOf('xyz'));
  await use(() => make(lamps, 'xyz'));
  await use(() => page.choose('abc'));
  await use(() => page.choose('xdef'));
  expect(state()).toEqual([cups, RESTORED]);
  await accept();
  expect(state()).toEqual([first, COMPLETE]);
  await use(() => page.choose('abc'));
  await accept();
  await use(() => page.choose('xyd'));
  expect(state()).toEqual([cups, COMPLETE]);
});

test('what is entered for the next photos stays when the other restored settings go', async () => {
  await use(() => page.choose('abc'));
  await use(() => page.choose('d'));
  await use(() => page.enter({ wish: '台灯' }));
  expect(state()).toEqual([{ ...cups, wish: '台灯' }, RESTORED]);
  await accept();
  expect(state()).toEqual([{ ...first, wish: '台灯' }, undefined]);
});

test('once other photos are ordered with them, the restored settings are the form’s own', async () => {
  await use(() => page.choose('c'));
  await use(() => page.choose('d'));
  expect(state()).toEqual([cups, RESTORED]);
  await use(() => page.remember());
  expect(state()).toEqual([cups, undefined]);
});

test('a form with a setting of its own only offers them, and gets all back that it had', async () => {
  await use(() => page.enter(lamps));
  await use(() => page.choose('abc'));
  expect(state()).toEqual([lamps, OFFERED]);
  await accept();
  expect(state()).toEqual([cups, RESTORED]);
  await use(() => page.enter({ size: '2K' }));
  expect(state()).toEqual([{ ...cups, size: '2K' }, OFFERED]);
  await accept();
  await accept();
  expect(state()).toEqual([{ size: '2K', wish: '台灯' }, OFFERED]);
});

test('a form that has ordered something offers them only while that saves pictures', async () => {
  await use(() => page.choose('d'));
  await use(() => page.remember());
  await use(() => page.choose('abc'));
  expect(state()).toEqual([first, OFFERED]);
  await use(() => make(first, 'ab'));
  expect(state()).toEqual([first, undefined]);
});

test('nothing is offered for what the form has just ordered, unless some of it fails', async () => {
  await use(() => page.choose('de'));
  await use(() => page.remember());
  await use(() => make(first, 'de', '准备中'));
  await use(() => page.enter(lamps));
  expect(state()).toEqual([lamps, undefined]);
  await use(() => make(first, 'd'));
  await use(() => make(first, 'e', '失败'));
  expect(state()).toEqual([lamps, OFFERED]);
});

test('the settings of a complete order are only offered, also to a form that nobody has touched', async () => {
  await use(() => make(cups, 'c'));
  vi.advanceTimersByTime(24 * 60 * 60_000);
  beginAccountScope({ actor_user_id: 1 });
  await use(() => page.choose('abcd'));
  expect(state()).toEqual([first, COMPLETE]);
  await use(() => page.choose('e'));
  expect(state()).toEqual([first, undefined]);
  await use(() => page.choose('a'));
  await accept();
  expect(state()).toEqual([cups, RESTORED]);
});

test('variations of the same photos are no news, until the form had others', async () => {
  const order = async (photos: string, wish: string) => {
    // As a seller does it: one is removed after the other, then some are chosen.
    await use(() => page.choose(''));
    await use(() => page.choose(photos));
    await use(() => page.enter({ wish }));
    expect(state()).toEqual([{ ...first, wish }, undefined]);
    await use(() => page.remember());
    await use(() => make({ ...first, wish }, photos));
  };
  for (const photos of ['xyz', 'xy', 'z', 'xyzw', 'w']) await order(photos, `变化 ${photos}`);
  await order('v', '台灯');
  await use(() => page.choose('xy'));
  expect(state()).toEqual([{ ...first, wish: '台灯' }, COMPLETE]);
});

test('what is still being looked up is offered again after the next product', async () => {
  await use(() => page.choose('xy'));
  await use(() => page.remember());
  await use(() => make(first, 'xy', '提交待确认'));
  await use(() => page.choose('z'));
  await use(() => page.enter(lamps));
  await use(() => page.remember());
  await use(() => page.choose('xy'));
  expect(state()).toEqual([lamps, OFFERED]);
});

test('a setting that an order of an earlier version lacks is the first one', async () => {
  rememberPress(place, { wish: '台灯' } as typeof first, keysOf('xy'));
  await use(() => page.choose('x'));
  expect(state()).toEqual([{ ...first, wish: '台灯' }, RESTORED]);
});

test.each([
  ['已完成', '已完成', COMPLETE],
  ['已完成', '失败', COMPLETE],
  ['已完成', '生成中', COMPLETE],
  ['失败', '失败', OFFERED],
] as const)(
  'after an order that ended as %s, and one photo tried anew that is %s, the settings of all the others are offered',
  async (status, tried, label) => {
    await use(() => make(cups, 'c', status));
    rememberPress(place, lamps, keysOf('a'));
    await use(() => make(lamps, 'a', tried));
    vi.advanceTimersByTime(24 * 60 * 60_000);
    beginAccountScope({ actor_user_id: 1 });
    await use(() => page.enter({ wish: '雨伞' }));
    await use(() => page.choose('abc'));
    expect(state()).toEqual([{ ...first, wish: '雨伞' }, label]);
    await accept();
    expect(state()).toEqual([cups, RESTORED]);
  },
);
