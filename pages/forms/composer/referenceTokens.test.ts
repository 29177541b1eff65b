/*
 * Checks that prompts and their pictures stay in step: labels follow the list, tokens follow the
 * labels, and the caret follows the tokens. Most cases compare the list `abc` with a changed copy
 * of it, matching pictures by id, since labels are given anew after each change.
 */
import { expect, test } from 'vitest';
import { type ComposerImageRef, relabelReferenceImages } from './ComposerImageRef';
import { moveItemById } from './moveItemById';
import { caretAfterRenaming, renumberReferenceTokens, splitPromptSegments } from './referenceTokens';

/** Pictures named by their ids, with the roles given. */
const pictures = (...roles: [id: string, role: string][]): ComposerImageRef[] =>
  relabelReferenceImages(
    roles.map(([id, role]) => ({ id, role, url: '', fileName: '', label: '', insertedToken: '' })),
  );
const abc = pictures(['A', 'product'], ['B', 'product'], ['C', 'product']);
/**
 * The others move up: without A, B becomes 商品图1 and C becomes 商品图2.
 */
const without = (id: string) => relabelReferenceImages(abc.filter((image) => image.id !== id));

test('labels count within each role, and follow when the list changes', () => {
  const mixed = pictures(
    ['A', 'reference'],
    ['B', 'product'],
    ['C', 'reference'],
    ['D', 'other'],
    ['E', 'other'],
  );
  // The role "other" gets the same word as "reference" but has its own count, so two pictures can
  // share a label.
  expect(mixed.map(({ label }) => label)).toEqual(['参考图1', '商品图1', '参考图2', '参考图1', '参考图2']);
  expect(relabelReferenceImages(mixed.slice(1, 3)).map(({ label }) => label)).toEqual(['商品图1', '参考图1']);
});

// When A goes, 3 becomes 2 and 2 becomes 1 in a single pass; one after the other, C's new 2 could
// be turned into 1 as well. The spaces around a removed token stay. A label without brackets is no
// token.
test.each([
  [
    'A goes',
    'A [参考图:商品图1] B [参考图:商品图3] C [商品图2]',
    without('A'),
    'A  B [参考图:商品图2] C [商品图1]',
  ],
  [
    'C comes first',
    '[参考图:商品图1] 与 [参考图:商品图3]',
    relabelReferenceImages(moveItemById(abc, 'C', 'A')),
    '[参考图:商品图2] 与 [参考图:商品图1]',
  ],
  ['nothing is named', '$& 商品图1', without('A'), '$& 商品图1'],
])('a prompt keeps naming its pictures: %s', (_, prompt, after, expected) => {
  expect(renumberReferenceTokens(prompt, abc, after)).toBe(expected);
});

// In the first case the caret moves from 12 to 18, by the 6 characters of the name that came
// before it; the name at the end doesn't count. In the second the name comes exactly at the caret,
// which goes behind it.
test.each([
  ['between names', ' 放在 [商品图1] 旁|，', '[商品图1] 放在 [商品图2] 旁|，[商品图1]'],
  ['where a name was', '拍 |', '拍 [商品图1]|'],
])('the caret stays in its place when a deleted picture comes back: %s', (_, before, after) => {
  const text = (marked: string) => marked.replace('|', '');
  const caret = caretAfterRenaming(text(before), text(after), before.indexOf('|'), without('A'), abc);
  expect(caret).toBe(after.indexOf('|'));
});

test('ten and one are not mixed up', () => {
  const many = pictures(
    ...Array.from({ length: 11 }, (_, index) => [`${index}`, 'product'] as [string, string]),
  );
  // The first of eleven goes, so 11 becomes 10, 2 becomes 1, and the token of the old 1 is
  // dropped.
  const after = relabelReferenceImages(many.slice(1));
  expect(renumberReferenceTokens('[商品图11][参考图:商品图1][商品图2]', many, after)).toBe(
    '[商品图10][商品图1]',
  );
});

// 模特图1 belongs to no picture in the list, so its token stays text.
test('a prompt is cut into texts and the pictures that it names in either form', () => {
  const shown = splitPromptSegments('把[商品图1]和[参考图:商品图2][参考图:模特图1]', abc).map((segment) =>
    'text' in segment ? segment.text : [segment.image.id, segment.token],
  );
  expect(shown).toEqual(['把', ['A', '[商品图1]'], '和', ['B', '[参考图:商品图2]'], '[参考图:模特图1]']);
});

test('a token that ends in a number is not found inside a longer number', () => {
  // Built by hand, because this token has no closing bracket to mark where its number ends.
  const image = { id: 'A', role: 'product', url: '', fileName: '', label: '图片1', insertedToken: '@图片1' };
  const segments = splitPromptSegments('@图片12 和 @图片1。', [image]);
  expect(segments).toEqual([{ text: '@图片12 和 ' }, { image, token: '@图片1' }, { text: '。' }]);
});
