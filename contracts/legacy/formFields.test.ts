/*
 * Checks how values and prompts are read from form fields that are found by the label in their
 * names.
 */
import { expect, test } from 'vitest';
import {
  detailPromptModeFromParams,
  paramValue,
  productPromptModeFromParams,
  promptTextFromPromptParams,
} from './formFields';

// The blank first field leads to the fallback "1:1", not to the "3:4" of the second.
test('only the first field of a label counts, even when it is empty', () => {
  const params = { param_a_输出比例: ' ', param_b_输出比例: '3:4' };
  expect(paramValue(params, '输出比例', '1:1')).toBe('1:1');
  expect(paramValue({ param_b_输出比例: ' 3:4 ' }, '输出比例')).toBe('3:4');
});

// Scheme 2 takes its full field although the alias comes first, scheme 1 has only the alias, and
// the blank scheme 3 adds no paragraph. Sorting by name puts scheme 1 ahead.
test('a prompt and its short alias give one paragraph', () => {
  const params = {
    prompt_主图方案2提示词_mini: '短',
    prompt_主图方案2提示词: '夜景\n  暖光',
    prompt_主图方案1提示词_mini: '白底',
    prompt_主图方案3提示词: ' ',
    param_提示词模式: '分开控制',
  };
  expect(promptTextFromPromptParams(params)).toBe('白底\n\n夜景 暖光');
});

test.each([
  ['AI智能匹配', 'auto'],
  ['综合填写', 'combined'],
  ['分开控制', 'separate'],
  ['', 'separate'],
])('prompt mode %j of main pictures: %s', (value, mode) => {
  expect(productPromptModeFromParams({ param_product_prompt_mode_提示词模式: value })).toBe(mode);
});

test('detail prompts are automatic unless the user enters some', () => {
  expect(detailPromptModeFromParams({ param_detail_mode_生成方式: '自由填写提示词' })).toBe('manual');
  expect(detailPromptModeFromParams({})).toBe('auto');
});
