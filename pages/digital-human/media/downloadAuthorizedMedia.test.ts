/*
 * Checks which addresses receive the login and which type the blob gets, by searching the recorded
 * host call for the token.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { downloadAuthorizedMedia, resolveMediaUrl } from './downloadAuthorizedMedia';

vi.mock('../../api/transport/pageRoute', () => ({ API_BASE_URL: 'https://service.test' }));
afterEach(() => vi.unstubAllGlobals());

// The second row differs from the service in scheme alone, which already makes another origin. In
// the fourth, the part before the @ is user info and the host is other.test. Rejected types fall
// back to the one for mp4.
test.each([
  ['/files/1', 'video/webm; codecs=vp9', true, 'video/webm'],
  ['http://service.test/1', 'text/html', false, 'video/mp4'],
  ['//service.test.example/1', 'image/svg+xml', false, 'video/mp4'],
  ['https://service.test@other.test/1', 'video/x+xml', false, 'video/mp4'],
])('%s reported as %s: login sent %s, opened as %s', async (address, contentType, withLogin, type) => {
  const downloadBinary = vi.fn(async () => ({ ok: true, contentType, bytes: new Uint8Array(1) }));
  vi.stubGlobal('orvanta', { downloadBinary });
  const blob = await downloadAuthorizedMedia(resolveMediaUrl(address), 'the-token', 'a.mp4');
  expect(JSON.stringify(downloadBinary.mock.calls).includes('the-token')).toBe(withLogin);
  expect(blob.type).toBe(type);
});
