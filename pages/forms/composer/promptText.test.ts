/*
 * Pins down how prompt text is capped and cleaned, how tokens are spaced, where the caret goes
 * after a change, and how undo steps are grouped.
 */
import { expect, test } from 'vitest';
import { caretAfterChange } from './editorText';
import { PromptHistory } from './PromptHistory';
import { countCodePoints, insertWithSpacing, normalizePromptText } from './promptText';

test('the cap counts characters as people do, and never cuts one in half', () => {
  // 5002 UTF-16 units but 5001 characters; a cut at 5000 units would split the emoji.
  const long = `${'图'.repeat(4999)}😀完`;
  expect(countCodePoints(long)).toBe(5001);
  expect(normalizePromptText(long)).toBe(`${'图'.repeat(4999)}😀`);
  expect(normalizePromptText('a\u00a0b\n\n\n\n\nc')).toBe('a b\n\n\nc');
});

// A line break counts as a space, and offsets past the end, such as 9 and 12 in a text of length
// 1, are clamped to it.
test.each([
  ['hello @', 6, 7, 'hello [T]'],
  ['abcd', 2, 2, 'ab [T] cd'],
  ['', 0, 0, '[T]'],
  ['一行\n', 3, 3, '一行\n[T]'],
  ['短', 9, 12, '短 [T]'],
])('a token is set off from its neighbours: %j', (text, start, end, expected) => {
  expect(insertWithSpacing(text, '[T]', start, end)).toBe(expected);
});

// The bar marks the caret. In the last case offset 2 lies inside the removed "bcd", so it falls
// back to 1, where the change starts.
test.each([
  ['before the change', 'ab|cd', 'ab|cde'],
  ['behind what came', 'ab|', 'xab|'],
  ['behind what went', 'abcd|e', 'ad|e'],
  ['in what went', 'ab|cde', 'a|e'],
])('a caret stays with its neighbours: %s', (_, before, after) => {
  const text = (marked: string) => marked.replace('|', '');
  expect(caretAfterChange(text(before), text(after), before.indexOf('|'))).toBe(after.indexOf('|'));
});

// The record at 900 joins the one at 100, while 5000 starts a new step. Carets follow the rewrite:
// the name grows from 4 to 6 characters, so 6 becomes 8. A record after an undo leaves nothing to
// redo.
test('typing without a pause is one step; names that changed are right in every step', () => {
  const history = new PromptHistory('');
  history.record({ text: '[图2]', from: 0, to: 4 });
  history.record({ text: '[图2]放', from: 4, to: 5 }, 100);
  history.record({ text: '[图2]放在', from: 5, to: 6 }, 900);
  history.record({ text: '[图2]放在左', from: 6, to: 7 }, 5000);
  history.rewrite((text) => text.replace('图2', '商品图1'));
  expect(history.move(-1)).toEqual({ text: '[商品图1]放在', caret: 8 });
  expect(history.move(-1)).toEqual({ text: '[商品图1]', caret: 6 });
  expect(history.move(1)).toEqual({ text: '[商品图1]放在', caret: 8 });
  history.record({ text: '新', from: 8, to: 1 });
  expect(history.move(1)).toBeUndefined();
});
