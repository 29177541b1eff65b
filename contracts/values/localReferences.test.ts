/*
 * Puts each text through all three checks, since they overlap without being equal: inline data
 * must not be sent yet cannot be previewed, and a path such as `/home/me/1.png` counts only for
 * the last check.
 */
import { expect, test } from 'vitest';
import { isAbsoluteLocalPath, isLocalPreviewAsset, looksLikeLocalReference } from './localReferences';

test.each([
  // text, must not be sent, may be shown, is a path here
  ['C:\\图片\\1.png', true, true, true],
  ['d:/图片/1.png', true, true, true],
  ['\\\\nas\\图片\\1.png', true, true, true],
  ['FILE:///home/me/1.png', true, true, false],
  ['orvx-local://asset/1.png', true, true, false],
  ['data:image/png;base64,AAAA', true, false, false],
  ['blob:https://a.cn/1', true, false, false],
  ['/home/me/1.png', false, false, true],
  ['//cdn.example.com/1.png', false, false, false],
  ['https://cdn.example.com/1.png', false, false, false],
  ['asset_1', false, false, false],
])('%s', (text, local, preview, path) => {
  expect(looksLikeLocalReference(text)).toBe(local);
  expect(isLocalPreviewAsset(text)).toBe(preview);
  // A second slash rules a path out: `//cdn.example.com/1.png` is an address without a scheme.
  expect(isAbsoluteLocalPath(text)).toBe(path);
});
