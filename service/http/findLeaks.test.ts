/*
 * Runs `findLeaks` over sample bodies and compares the reported places and reasons, for fields
 * that must be caught and lookalikes that must pass.
 */
import { expect, test } from 'vitest';
import { findLeaks } from './findLeaks';

test.each([
  [{ billing_account_id: 1 }, ['billing_account_id']],
  [{ params: [{ 'Api-Key': 'x' }] }, ['params[0].Api-Key']],
  [{ estimatedPoints: 1, points_per_second: 1 }, ['estimatedPoints', 'points_per_second']],
  [{ urls: 'https://a.test/1.png,D:\\图\\2.png' }, ['urls: Windows path']],
  [{ image: 'file:///home/li/1.png' }, ['image: file address']],
  [{ image: 'data:image/png;base64,AA' }, ['image: data: text']],
  [{ image: 'blob:http://127.0.0.1/1' }, ['image: blob: text']],
  // What looks alike and is meant to be sent.
  [{ selling_points: ['轻'], template_id: 'a', assets: [{ token: '@图片1' }], object_key: 'k' }, []],
  [{ prompt: '比例 3:4，见 https://a.test/home/1.png' }, []],
])('%j', (body, leaks) => {
  // The path lies outside `/account/`, so the body is searched; `false` keeps `login header` out
  // of the expected lists.
  expect(findLeaks('/client/generation/submit', body, false)).toEqual(leaks);
});
