import { expect, test } from 'vitest';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { legacySubmission } from '../../../contracts/legacy/legacySubmission';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import { type CloneForm, legacyCloneRequest, v2CloneRequest } from './cloneOrder';
import { assignCloneRoles } from './cloneRoles';

/** Pictures as "a b*", where the star marks the product. */
const images = (text: string) =>
  text.split(' ').map((word) => {
    const id = word.replace('*', '');
    return { id, role: word === id ? 'reference' : 'product' } as ComposerImageRef;
  });

test.each([
  ['one picture is a reference', 'a', 'a'],
  ['the second is the product', 'a b c', 'a b* c'],
  ['it stays the product when the first has gone', 'b* c', 'b* c'],
  ['also alone', 'b*', 'b*'],
  ['and when others are added', 'b* d e', 'b* d e'],
  ['the second takes over when it has gone', 'a c d', 'a c* d'],
  ['and when it was moved to its place', 'a c b*', 'a c* b'],
])('%s: %s becomes %s', (_, before, after) => {
  expect(assignCloneRoles(images(before))).toEqual(images(after));
});

const form: CloneForm = {
  businessMode: 'domestic',
  model: 'image_gpt',
  mode: 'multi',
  ratio: '3:4',
  resolution: '2K',
  keepsPose: true,
  keepsMood: false,
  wish: ' 杯身朝右 ',
};
const urls = ['https://r.test/hot.png', 'https://r.test/own.png'] as const;
const user_requirements = '杯身朝右\n优先保留参考图姿势。\n风格氛围不作强制保留。';

test('both routes label the pictures; only Vessa 3.5 gets the keep options', () => {
  const older = legacySubmission(legacyCloneRequest(form, 'clone-1', { urls, place: 2, count: 3 })).body;
  expect(older).toMatchObject({
    workspace: 'poster',
    urls: [...urls],
    user_requirements: '杯身朝右',
    params: {
      task_type: 'hot_clone_image',
      source_index: 2,
      source_count: 3,
      reference_roles: { hot_reference: [urls[0]], own_product: [urls[1]] },
    },
  });
  const newest = buildGenerationV2Body(v2CloneRequest({ ...form, ratio: '16:9' }, 'clone-1', urls));
  expect(newest).toMatchObject({
    task_type: 'hot_clone_image',
    aspectRatio: '2048x1152',
    user_requirements,
    reference_roles: { hot_reference: [{ url: urls[0] }], own_product: [{ url: urls[1] }] },
  });
});
