import { beforeEach, expect, test } from 'vitest';
import { legacySubmission } from '../../contracts/legacy/legacySubmission';
import { openTestPage } from '../api/testing/openTestPage';
import { beginAccountScope } from '../base/accountScope';
import { isSameLegacyRequest } from '../tasks/pose-receipts/canonicalLegacyRequest';
import { buildOutfitTaskDraft } from './outfit/buildOutfitTaskDraft';
import { legacyCapability } from './runner/legacyCapability';

const session = { actor_user_id: 7, access_token: 'token' };
const photo = (id: string) => ({ id, name: id, url: `https://photos.test/${id}` });

/** As copied from a buyer-show prompt. */
const requirements = '自然光\n面向国内电商，文案语言：中文。';

beforeEach(() => {
  openTestPage();
  beginAccountScope(session);
});

test.each(['image_gpt', 'image_nanoBanana2', 'image_nanoBanana2_1', 'image_vessa2_5'] as const)(
  'what leaves for %s is what was stored, with every setting that is offered',
  (model) => {
    const settings = legacyCapability(model).resolutionOptions.flatMap(
      ({ value: resolution, ratioOptions }) =>
        ratioOptions.map(({ value: ratio }) => ({ model, resolution, ratio, requirements })),
    );
    for (const chosen of settings) {
      const task = buildOutfitTaskDraft({
        id: 'id',
        batchId: 'batch',
        pair: { id: 'pair', garmentId: 'dress', modelId: 'base' },
        garment: photo('dress'),
        model: photo('base'),
        businessMode: 'domestic',
        session,
        settings: chosen,
        outputDir: '/out',
      });
      const payload = task.regenerateRequest?.payload ?? {};
      expect(isSameLegacyRequest(legacySubmission(payload).body, payload, task)).toBe(true);
    }
  },
);
