import { expect, test } from 'vitest';
import type { PageKey } from '../../contracts/values/pages';
import { estimatedPointsForPage, submitCostLabelForPage, submitLabelWithCost } from './submitCost';

test.each<[PageKey, string, string, string]>([
  ['product', 'image_nanoBanana2', '4K', '生成（单张 0.25 点，预计 1 点）'],
  ['product', 'image_gpt_fast', '4K', '生成（单张 0.5 点，预计 2 点）'],
  ['product', 'image_vessa2_5', '2K', '生成（预计 1.00 点/张母图，实际扣点以服务端为准）'],
  ['product', 'image_nanoBanana2_1', '1K', '生成（扣点以服务端为准）'],
  ['detail', 'image_nanoBanana2', '4K', '生成（单张 0.11 点，预计 1 点）'],
  ['poster', 'image_nanoBanana2', '2 k', '生成（预计 0.5 点）'],
  ['poster', 'image_nanoBanana2', '4K', '生成（预计 0.8 点）'],
  ['buyer_show', 'image_gpt', '4K', '生成（扣点以服务端为准）'],
  ['video', 'image_gpt', '4K', '生成'],
])('%s with %s at %s: %s', (page, model, tier, label) => {
  const estimate = estimatedPointsForPage(page, undefined, undefined, tier, model);
  expect(submitLabelWithCost('生成', submitCostLabelForPage(page, estimate, model))).toBe(label);
});
