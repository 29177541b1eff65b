import { expect, test } from 'vitest';
import { ApiRequestError } from '../../contracts/errors/ApiRequestError';
import { shotInfoFields, shotListText } from './directorShots';
import { findCapabilityByModel } from './studioEntries';
import { stringFieldFromReply, withChargedPointsNote } from './studioReplies';
import { isPreparationCurrent, isRejectedSubmitStatus } from './videoToolsState';

test('an exact model wins over one that contains an earlier id, unless it is switched off', () => {
  const list = [{ model: 'video_a_hd' }, { model: 'b', enabled: false }];
  expect(findCapabilityByModel(list, ['a', 'b'])).toBe(list[1]);
  expect(findCapabilityByModel(list, ['a', 'b'], true)).toBe(list[0]);
  expect(findCapabilityByModel(list, ['c'])).toBeNull();
});

test.each([
  [{ charged_points: '1.50' }, '完成，实际扣点 1.5 点'],
  [{ charged_points: 9, data: { chargedPoints: 0 } }, '完成，实际扣点 0 点'],
  [{ charged_points: 9, data: {} }, '完成，实际扣点 9 点'],
  [{ charged_points: '' }, '完成'],
])('%j reads as %s', (reply, text) => {
  expect(withChargedPointsNote(reply, '完成')).toBe(text);
});

test('a field is read from the reply before its data', () => {
  expect(stringFieldFromReply({ b: 7, data: { a: 'inner' } }, ['a', 'b'])).toBe('7');
  expect(stringFieldFromReply({ a: ' ', data: { a: ' inner ' } }, ['a'])).toBe('inner');
});

test('a breakdown is read by key or label, and shots are written as blocks', () => {
  const table = ['style', 'scenes', 'seconds', 'music'].map((key) => ({
    key,
    label: `${key}名`,
    defaultValue: '无',
  }));
  const shot_info = { style名: ' 明快', scenes: ['海边', '窗边'], seconds: 15, music: {} };
  expect(shotInfoFields({ data: { shot_info } }, table)).toEqual({
    style: ' 明快',
    scenes: '海边\n窗边',
    seconds: '15',
    music: '无',
  });
  const lines = shotListText([{ time_range: '0-3s', visual: '杯子' }, {}]).split('\n');
  expect([lines.length, ...lines.slice(0, 3), ...lines.slice(8, 10)]).toEqual([
    17,
    '镜头1 0-3s',
    '画面：杯子',
    '运动：',
    '',
    '镜头2 ',
  ]);
});

test('a preparation lasts for less than 20 hours', () => {
  const created_at = '2024-05-01T00:00:00Z';
  const ages = [71_999_999, 72_000_000].map((age) =>
    isPreparationCurrent({ created_at }, Date.parse(created_at) + age),
  );
  expect([...ages, isPreparationCurrent({}, 0)]).toEqual([true, false, false]);
});

test('only a definite refusal counts as rejected', () => {
  const errors = [402, 429, 0, 408, 409, 502].map((status) => new ApiRequestError(status, {}, ''));
  expect(errors.map(isRejectedSubmitStatus)).toEqual([true, true, false, false, false, false]);
});
