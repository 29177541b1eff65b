/*
 * Tests the planning of an image set, from sampling image types and reading model capabilities to
 * choosing the references sent with each prompt. The last test runs an analysis request through
 * the body builder, so it also covers how the two fit together.
 */
import { expect, test } from 'vitest';
import { buildEcommerceSetAnalyzeBody } from '../legacy/ecommerceSetBodies';
import { buildSetAnalysisRequest } from './buildSetAnalysisRequest';
import { parseSetCapabilities } from './setModels';
import { defaultSetItems, imageTypesFor } from './setModes';
import {
  renumberReferences,
  type SetReferenceRole,
  submissionItems,
  unresolvedReferenceTokens,
  unusedReferenceTokens,
} from './setReferences';

const referencesWith = (...roles: SetReferenceRole[]) =>
  renumberReferences(
    roles.map((role, place) => {
      const [id, url] = [`a${place}`, `https://files.test/${place}.jpg`];
      return {
        id,
        asset_id: id,
        url,
        preview_url: url,
        role,
        fileName: id,
        file: id,
        source: 'upload',
        thumbnailUrl: 'blob:x',
      };
    }),
  );

// For 3 images from the row of 4, the places 0, 1 and 2 map to 0, 1.5 and 3. The half goes to the
// even 2, which gives positions 1, 3 and 4. For 5 from 6, 2.5 also goes to 2, so position 3 is
// taken and 4 is skipped.
test.each([
  [1, 4, [1]],
  [3, 4, [1, 3, 4]],
  [5, 6, [1, 2, 3, 5, 6]],
  [7, 9, [1, 2, 4, 5, 6, 8, 9]],
  [11, 12, [1, 2, 3, 4, 5, 7, 8, 9, 10, 11, 12]],
])('%i images sample the row of %i, rounding halves to even', (count, base, positions) => {
  const row = imageTypesFor('main_image_set', base);
  expect(imageTypesFor('main_image_set', count)).toEqual(positions.map((position) => row[position - 1]));
});

// Counts come back sorted while ratios keep their order. An unavailable model has empty lists, but
// a repeated count or an unknown ratio drops the entry, which leaves the model on its defaults.
test.each([
  [
    { allowed_counts: [6, 2], allowed_ratios: ['4:5', '1:1'] },
    { counts: [2, 6], ratios: ['4:5', '1:1'] },
  ],
  [{ available: false }, { counts: [], ratios: [] }],
  [{ allowed_counts: [4, 4, 6], allowed_ratios: ['1:1'] }, undefined],
  [{ allowed_counts: [4], allowed_ratios: ['2:3'] }, undefined],
])('the capabilities %j', (entry, expected) => {
  expect(parseSetCapabilities({ models: { image_gpt: entry } }).image_gpt).toEqual(expected);
});

test.each([
  ['typed', '', '参考 @图片3', ['@图片1', '@图片2', '@图片3']],
  ['analysed, with a mention', 'a', '参考 @图片3', ['@图片1', '@图片3']],
  ['analysed, mentioning a product', 'a', '@图片3 与 @图片2', ['@图片3', '@图片2']],
  ['analysed and unedited', 'a', '原提示词', ['@图片1', '@图片4']],
  ['analysed and edited', 'a', '改过的提示词', ['@图片1']],
])('the references of a prompt that is %s', (_, analysisId, prompt, expected) => {
  const items = defaultSetItems('main_image_set', 1, '1:1').map((item) => ({
    ...item,
    prompt,
    references: ['@图片4'],
  }));
  const references = referencesWith('product', 'product', 'style');
  const plan = { ratio: '1:1', items, references, analysisId, analysisPrompts: { 1: '原提示词' } };
  expect(submissionItems(plan)[0]?.references).toEqual(expected);
  expect(unresolvedReferenceTokens(plan)).toEqual(expected.filter((token) => token === '@图片4'));
  const tokens = references.map(({ token }) => token);
  expect(unusedReferenceTokens(plan)).toEqual(tokens.filter((token) => !expected.includes(token)));
});

test('an analysis request passes the body builder with its targets, mentions and instruction', () => {
  const references = referencesWith('product', 'style');
  const notes = ' 沿用@图片2 \n再看 @图片2 和 @图片7 ';
  const request = buildSetAnalysisRequest(
    { mode: 'detail_page_set', count: 3, ratio: '4:5', references, notes },
    'r1',
  );
  const body = buildEcommerceSetAnalyzeBody(request);
  expect(body).toMatchObject({
    notes: {
      plain_text: '沿用@图片2\n再看 @图片2 和 @图片7',
      mentions: [{ token: '@图片2', label: '图片2', asset_id: 'a1' }],
    },
    target_items: [1, 2, 3].map((index) => ({ index, ratio: '4:5', references: ['@图片1'] })),
    analysis_profile: { role_counts: { product: 1, style: 1 }, prompt_owner: 'server' },
  });
  expect(body.analysis_requirement).toContain('\n本次素材角色：@图片1：商品图；@图片2：风格参考\n');
  // Three images take positions 1, 3 and 4 of the row of four, so the second is the detail picture
  // and not the selling point.
  expect(body.analysis_requirement).toContain('\n2. 图型：细节图 / 材质；独立 ratio 字段：4:5');
  // The references carry a "blob:" thumbnail, which means nothing outside the browser that made it
  // and must not reach the body.
  expect(JSON.stringify(body)).not.toContain('blob:');
});
