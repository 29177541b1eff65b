import { expect, test } from 'vitest';
import { buildGenerationV2Body } from '../../../contracts/generation-v2/buildGenerationV2Body';
import { legacySubmission } from '../../../contracts/legacy/legacySubmission';
import type { ComposerImageRef } from '../../forms/composer/ComposerImageRef';
import { type CloneForm, cloneKey, cloneRequest } from './cloneOrder';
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
const press = { urls, place: 2, count: 3 };
const user_requirements = '杯身朝右\n优先保留参考图姿势。\n风格氛围不作强制保留。';

test('both routes label the pictures; only Vessa 3.5 gets the keep options', () => {
  const older = legacySubmission(cloneRequest(form, 'clone-1', press).payload).body;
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
  const v2Form: CloneForm = { ...form, model: 'image_gpt_2_5', ratio: '16:9' };
  const newest = buildGenerationV2Body(cloneRequest(v2Form, 'clone-1', press).payload);
  expect(newest).toMatchObject({
    task_type: 'hot_clone_image',
    aspectRatio: '2048x1152',
    user_requirements,
    reference_roles: { hot_reference: [{ url: urls[0] }], own_product: [{ url: urls[1] }] },
  });
});

test.each<[string, Partial<CloneForm>, boolean]>([
  ['Vessa 3.0 ignores the keep options', { keepsPose: false, keepsMood: true }, true],
  ['and the resolution', { resolution: '4K' }, true],
  ['another ratio is another picture', { ratio: '1:1' }, false],
  ['Vessa 3.5 makes another picture', { model: 'image_gpt_2_5' }, false],
])('%s', (_, changes, isSame) => {
  const [product, reference] = ['own.png', 'hot.png'].map((name) => new File(['x'], name));
  const keyOf = (chosen: CloneForm) => reference && cloneKey(chosen, product, reference);
  expect(keyOf({ ...form, ...changes }) === keyOf(form)).toBe(isSame);
});
