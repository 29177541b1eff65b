import { expect, test } from 'vitest';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { legacySubmission } from '../../../contracts/legacy/legacySubmission';
import type { ImageModelId } from '../../../contracts/values/imageModels';
import { noCapability } from '../../tasks/generation-v2/RunnerCapability';
import { resolutionForModel, WHITE_BG_MODEL_OPTIONS } from './whiteBackgroundModels';
import { whiteRequest } from './whiteBackgroundOrder';

const tiers = (...open: string[]) => ({
  ...noCapability(''),
  resolutionOptions: (['1K', '2K', '4K'] as const).map((value) => ({
    value,
    label: value,
    disabled: !open.includes(value),
    disabledReason: '',
    aspectRatioSizes: {},
    ratioOptions: [],
  })),
});

test.each<[ImageModelId, string, string, string[]?]>([
  ['image_nanoBanana2_1', '1K', '2K'],
  ['image_vessa2_5', '4K', '2K'],
  ['image_nanoBanana2', '2K', '2K'],
  ['image_gpt', '2K', '1K'],
  ['image_gpt_2_5', '2K', '2K', ['1K', '2K']],
  ['image_gpt_2_5', '2K', '4K', ['4K']],
  ['image_gpt_2_5', '2K', '2K', []],
])('%s after %s makes %s', (model, current, resolution, open = []) => {
  expect(resolutionForModel(model, current, tiers(...open))).toBe(resolution);
});

const url = 'https://r.test/cup.png';
const order = (model: ImageModelId) => ({
  businessMode: 'crossBorder' as const,
  model,
  resolution: model === 'image_gpt' ? '1K' : '2K',
  wish: ' 保温杯 ',
});

test.each<[ImageModelId, string, object]>([
  ['image_nanoBanana2', 'submit', { workspace: 'multi_image', model: 'image_nanoBanana2' }],
  ['image_nanoBanana2_1', 'white-bg/submit', { workspace: 'white_bg', size: '2K', aspectRatio: '1:1' }],
  ['image_vessa2_5', 'white-bg/submit', { workspace: 'white_bg', size: '2K', aspectRatio: '1:1' }],
  ['image_gpt', 'submit', { workspace: 'poster', model: 'image_gpt' }],
])('%s posts one photo to %s with the user text', (model, path, fields) => {
  const submission = legacySubmission(whiteRequest(order(model), 'white-1', url).payload);
  expect(submission.path).toBe(`/client/generation/${path}`);
  const prompt = expect.stringMatching(/^将参考商品.*不添加其他物品。补充要求：保温杯$/);
  const shared = { business_mode: 'cross', output_count: 1, client_request_id: 'white-1', prompt };
  expect(submission.body).toMatchObject({ ...shared, ...fields });
  expect(JSON.stringify(submission.body)).toContain(url);
});

test('Vessa 3.5 gets the photo as its reference, at the registered size', () => {
  const { payload } = whiteRequest(order('image_gpt_2_5'), 'white-1', url);
  expect(buildGenerationV2Body(payload)).toMatchObject({
    workspace: 'white_bg',
    aspectRatio: '2048x2048',
    image_refs: [{ role: 'reference_image', url }],
  });
});

test('every model can be priced before the user has written anything', () => {
  for (const { id } of WHITE_BG_MODEL_OPTIONS) {
    expect(whiteRequest({ ...order(id), wish: '' }, 'price', url).payload).toMatchObject({ model: id });
  }
});
