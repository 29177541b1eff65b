/*
 * Checks which ratio mentions are cut from a prompt, and which texts do not count as one.
 */
import { expect, test } from 'vitest';
import { isUsableItemPrompt, looksLikeTemplateLeak, stripRatioMentions } from './ecommerceSetPrompts';

// The last two rows stay unchanged: 2:3 is not a listed ratio, and the digit after "1:1" protects
// 1:12 and 1:10.
test.each([
  ['3：4 竖版，杯子放在木桌上', '杯子放在木桌上'],
  ['杯子放在木桌上，输出比例：9：16，暖光', '杯子放在木桌上，暖光'],
  ['杯子按 3:4 构图，暖光', '杯子暖光'],
  ['图片比例为 1:1。杯子\n\n暖光', '杯子 暖光'],
  ['杯子，比例 2:3', '杯子，比例 2:3'],
  ['尺寸 1:12 的娃娃屋，采用 1:10比例模型', '尺寸 1:12 的娃娃屋，采用 1:10比例模型'],
])('"%s" is sent as "%s"', (prompt, sent) => {
  expect(stripRatioMentions(prompt)).toBe(sent);
});

test.each([
  ['杯子放在木桌上', true],
  ['3:4竖版', false],
  ['asset  Type：主图', false],
  ['画布尺寸 : 800', false],
  ['这是移动端详情页套图中的首图', false],
])('"%s" is a prompt: %s', (text, usable) => {
  expect(isUsableItemPrompt(text)).toBe(usable);
  if (usable) expect(looksLikeTemplateLeak(text)).toBe(false);
});
