import { afterEach, expect, test, vi } from 'vitest';
import { failureMessage } from '../../../contracts/errors/failureMessage';
import { openTestPage } from '../testing/openTestPage';
import { postMultipartFile } from './postMultipartFile';

afterEach(() => vi.unstubAllGlobals());

test.each([
  [401, true],
  [500, false],
])('HTTP %i is an ended login: %s', async (status, hasEnded) => {
  const announced = vi.spyOn(openTestPage().events, 'dispatchEvent');
  vi.stubGlobal('fetch', async () => new Response('{}', { status }));
  const message = await postMultipartFile('https://service.test/up', new Blob(['a']), 'product', 't').catch(
    failureMessage,
  );
  expect(message).toMatchObject({ reason: hasEnded ? 'expired' : 'outage' });
  expect(announced).toHaveBeenCalledTimes(Number(hasEnded));
});

test('a refusal with status 200 keeps its reason', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ success: false, message: '文件过大' }));
  await expect(postMultipartFile('https://service.test/up', new Blob(['a']), 'product', 't')).rejects.toThrow(
    '文件过大',
  );
});
