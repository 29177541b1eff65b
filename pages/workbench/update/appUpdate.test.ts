// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { shouldShowAppUpdate, skipAppUpdate } from './appUpdate';
import { downloadVerifiedUpdate } from './downloadVerifiedUpdate';

vi.mock('../../api/clientVersion', () => ({ clientVersion: '2.2.037' }));
afterEach(() => vi.unstubAllGlobals());

// A force flag lifts the skip but not the version comparison: without a version there is nothing
// newer to offer.
test.each([
  [{ latestVersion: '2.2.37' }, false],
  [{ latestVersion: '2.1.999' }, false],
  [{ forceUpdate: true }, false],
  [{ latest_version: '2.2.037.1' }, true],
  [{ latestVersion: 'V2.10-beta' }, true],
  [{ latestVersion: '2.3.0' }, false],
  [{ latestVersion: '2.3.0', force_update: 'true' }, true],
])('with 2.3.0 skipped, %o is offered: %s', (info, offered) => {
  // The blanks around the skipped version must not keep it from matching the row that announces
  // 2.3.0.
  skipAppUpdate({ sha256: '', latestVersion: ' 2.3.0 ' });
  expect(shouldShowAppUpdate({ sha256: '', ...info })).toBe(offered);
});

test('the host gets a decoded name and no unusable size, and nothing without a digest', async () => {
  const downloadUpdatePackage = vi.fn(async () => ({ ok: true, path: '' }));
  vi.stubGlobal('orvanta', { downloadUpdatePackage });
  const url = 'https://files.test/Setup%201.2.exe';
  expect(await downloadVerifiedUpdate({ sha256: 'a'.repeat(63), downloadUrl: url })).toMatchObject({
    reason: 'no-hash',
  });
  expect(
    await downloadVerifiedUpdate({ sha256: 'A'.repeat(64), downloadUrl: url, size: 'abc' }),
  ).toMatchObject({ reason: 'verify-failed' });
  // One call, not two: the digest of 63 digits was refused before the host was asked. The digest
  // arrives in lower case, and "abc" leaves no size key.
  expect(downloadUpdatePackage.mock.calls).toEqual([
    [{ url, sha256: 'a'.repeat(64), fileName: 'Setup 1.2.exe' }],
  ]);
});
