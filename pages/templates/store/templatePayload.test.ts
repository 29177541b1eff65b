import { expect, test } from 'vitest';
import type { PageKey } from '../../../contracts/values/pages';
import {
  DETAIL_PROMPT_MODE_FIELD,
  PRODUCT_PROMPT_MODE_FIELD,
  templatePayloadWithFieldAliases,
} from './templateFieldAliases';
import {
  mergeEditableTemplateNotes,
  promptFieldLabel,
  templatePromptDetails,
  templatePromptSummary,
} from './templatePayload';

test.each<[PageKey, Record<string, string>, Record<string, string>]>([
  ['product', { prompt: '整体' }, { prompt_主图综合提示词: '整体', [PRODUCT_PROMPT_MODE_FIELD]: '综合填写' }],
  [
    'product',
    { '方案 2 补充要求': '近景' },
    {
      prompt_主图方案2提示词: '近景',
      prompt_主图方案2提示词_mini: '近景',
      [PRODUCT_PROMPT_MODE_FIELD]: '分开控制',
    },
  ],
  [
    'product',
    { prompt_主图方案1提示词_mini: '俯拍', [PRODUCT_PROMPT_MODE_FIELD]: 'AI智能匹配' },
    { '方案 1 补充要求': '俯拍', [PRODUCT_PROMPT_MODE_FIELD]: 'AI智能匹配' },
  ],
  [
    'detail',
    { 详情页方案9提示词: '尺码' },
    { prompt_详情页方案9提示词: '尺码', [DETAIL_PROMPT_MODE_FIELD]: '自由填写提示词' },
  ],
  ['video', { user_requirements: '环绕' }, { prompt_模板提示词: '环绕' }],
])('on %s, %j reaches the fields of the form', (page, payload, expected) => {
  expect(templatePayloadWithFieldAliases(page, payload)).toMatchObject(expected);
});

test('the prompt mode never becomes a prompt', () => {
  const payload = { [PRODUCT_PROMPT_MODE_FIELD]: 'AI智能匹配' };
  expect(templatePayloadWithFieldAliases('product', payload)).toEqual(payload);
});

test('the preview lists each prompt once, under a readable label', () => {
  const payload = {
    prompt_2_mini: '短',
    prompt_2: '远  景',
    prompt_video_action: '环绕',
    prompt_1: '近景',
    ratio: '1:1',
    [PRODUCT_PROMPT_MODE_FIELD]: '分开控制',
  };
  expect(
    templatePromptDetails({ payload }).map(({ name, value }) => [promptFieldLabel(name), value]),
  ).toEqual([
    ['提示词 1', '近景'],
    ['提示词 2', '远 景'],
    ['提示词', '环绕'],
  ]);
  expect(templatePromptSummary({ payload }, 6)).toBe('近景 / 远...');
});

test('an edit leaves the number of prompts as it is', () => {
  const payload = mergeEditableTemplateNotes({ prompt_主图方案1提示词: '近景' }, ['远景', '俯拍']);
  expect(templatePromptDetails({ payload }).map(({ value }) => value)).toEqual(['远景', '俯拍']);
});
