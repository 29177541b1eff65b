/*
 * Caches one address twice through the channel, against a service that fails once, then checks the
 * names, the stored bytes and the answers for unusable addresses.
 */
import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { expect, it, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testing/testHost';
import { testService } from '../cloud/testing/testService';
import { localPreviewPath } from './assetSource';
import { registerResultChannels } from './registerResultChannels';

it('stores each copy separately, and retries a failing address', async () => {
  let calls = 0;
  const developmentService = await testService((_, response) => {
    calls += 1;
    // The leading NUL marks it as binary, and no signature matches, so the copy ends in .png.
    response.writeHead(calls === 1 ? 503 : 200).end('\0of no known kind');
  });
  const host = testHost({ developmentService });
  vi.spyOn(process, 'cwd').mockReturnValue(host.userData);
  registerResultChannels(host);
  const cache = (url: string, baseName?: string) =>
    host.call(channels.cacheGeneratedAsset, { url, baseName });

  const address = `https://${developmentService.name}/result`;
  const [first, second] = [await cache(address), await cache(address, 'a/b')];
  // The first copy takes two requests, 503 and then 200; the second starts after it and takes one.
  expect(calls).toBe(3);
  expect(basename(first.path)).toMatch(/^source_result_\d{17}_[\da-f]{6}_01\.png$/);
  expect(basename(second.path)).toMatch(/^a_b_/);
  expect(readFileSync(localPreviewPath(first.previewUrl), 'utf8')).toBe('\0of no known kind');

  const refused = { ok: false, path: '', previewUrl: '' };
  expect(await cache('')).toEqual({ ...refused, error: 'missing url' });
  // Refused before any download, as the scheme is not a web one. The failure arrives as an answer,
  // not as a rejection.
  expect(await cache('ftp://x.test/a.png')).toEqual({ ...refused, error: 'invalid asset url' });
});
