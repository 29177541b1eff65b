/*
 * Checks `canonicalLegacyRequest` on a well-formed clone body and on copies of it with one field
 * changed.
 */
import { expect, test } from 'vitest';
import { aTask } from '../testing/aTask';
import { canonicalLegacyRequest } from './canonicalLegacyRequest';

const urls = ['https://files.test/base.png', 'https://files.test/dress.png'];
const task = aTask({ page: 'outfit_batch', businessMode: 'domestic', selectedClientModel: 'image_gpt' });
/**
 * The roles must list the same pictures in the same order as `urls`.
 */
const params = {
  task_type: 'hot_clone_image',
  client_result_flow: 'single_output',
  reference_roles: { hot_reference: [urls[0]], own_product: [urls[1]] },
};
/** Earlier versions sent outfits as clones, and their journals may still hold one. */
const clone = {
  model: 'image_gpt',
  workspace: 'poster',
  client_request_id: task.id,
  business_mode: 'domestic',
  output_count: 1,
  urls,
  aspectRatio: '3:4',
  size: '1536x2048',
  resolution: '1536x2048',
  user_requirements: '换装',
  params,
};

test('a stored clone request is still recognised', () => {
  expect(canonicalLegacyRequest(clone, task)).toMatchObject({ workflow: 'hot_clone_image', prompt: '换装' });
});

// The texts are fragments of the messages. Reversing `urls` breaks the match with the roles,
// whereas reversing `image_urls` passes the clone checks and fails at the later comparison of
// copies. The ratio 1:1 does not pair with 1536x2048.
test.each([
  [{ urls: [...urls].reverse() }, '原复刻请求的素材或尺寸不完整'],
  [{ aspectRatio: '1:1' }, '原复刻请求的素材或尺寸不完整'],
  [{ output_count: 2 }, '原请求参数不完整'],
  [{ image_urls: [...urls].reverse() }, '素材顺序不一致'],
])('a request changed by %j is refused', (changes, refusal) => {
  expect(() => canonicalLegacyRequest({ ...clone, ...changes }, task)).toThrow(refusal);
});
