import { beforeEach, expect, test } from 'vitest';
import { legacySubmission } from '../../contracts/legacy/legacySubmission';
import { openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { isSameLegacyRequest } from '../tasks/pose-receipts/canonicalLegacyRequest';
import { buildOutfitTaskDraft, type OutfitSettings } from './outfit/buildOutfitTaskDraft';
import { legacyCapability } from './runner/legacyCapability';

const session = { actor_user_id: 7, access_token: 'token' };
const photo = (id: string) => ({ id, name: id, url: `https://photos.test/${id}` });

/** As copied from a buyer-show prompt. */
const requirements = '自然光\n面向国内电商，文案语言：中文。';

beforeEach(() => {
  openTestPage();
  beginAccountScope(session);
});

const MODELS = ['image_gpt', 'image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5'] as const;

function expectSentAsStored(settings: OutfitSettings, garment = photo('dress')) {
  const task = buildOutfitTaskDraft({
    id: 'id',
    batchId: 'batch',
    pair: { id: 'pair', garmentId: 'dress', modelId: 'base' },
    garment,
    model: photo('base'),
    businessMode: 'domestic',
    session,
    settings,
    outputDir: '/out',
  });
  const { payload } = task.regenerateRequest;
  expect(isSameLegacyRequest(legacySubmission(payload).body, payload, task)).toBe(true);
}

test.each(MODELS)('what leaves for %s is what was stored, with every setting that is offered', (model) => {
  for (const { value: resolution, ratioOptions } of legacyCapability(model).resolutionOptions)
    for (const { value: ratio } of ratioOptions)
      expectSentAsStored({ model, resolution, ratio, requirements });
});

test.each(MODELS)('%s gets a picture that has two roles twice', (model) => {
  const settings = { model, resolution: '1K', ratio: '3:4', requirements: '' };
  expectSentAsStored(settings, { ...photo('dress'), url: photo('base').url });
});
