/*
 * Runs `downloadInto` against a local server that first cuts a body short, and then against one
 * that accepts a request without answering. Both tests use the real download path and a temporary
 * host, so retry and timeout are seen only through the saved file or the error code.
 */
import { readFileSync } from 'node:fs';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testHost } from '../bridge/testing/testHost';
import { testServer } from '../cloud/testing/testService';
import { downloadInto } from './downloadMedia';

it('downloads a video again that ends halfway without a stated length', async () => {
  // A 16-byte `ftyp` box and a 72-byte (0x48) `mdat` box make 88 bytes. The first answer stops at
  // 50, inside `mdat`, so only the box length shows that data is lacking.
  const video = Buffer.from(`\0\0\0\x10ftypisom\0\0\0\0\0\0\0\x48mdat${'x'.repeat(64)}`, 'latin1');
  const answers = [video.subarray(0, 50), video];
  const url = await testServer((_request, response) => response.write(answers.shift(), () => response.end()));
  const host = testHost({ cloudApiBaseUrl: url });
  const path = await downloadInto(host, { url, identify: () => 'mp4' }, { folder: host.userData, name: 'a' });
  expect(readFileSync(path)).toEqual(video);
});

it('a download that stands still fails within minutes', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let isAsked = () => {};
  const asked = new Promise<void>((resolve) => {
    isAsked = resolve;
  });
  const url = await testServer(() => isAsked());
  const host = testHost({ cloudApiBaseUrl: url });
  const saving = downloadInto(host, { url, identify: () => 'mp4' }, { folder: host.userData, name: 'a' });
  // The expectation is attached before the clock moves, so the rejection is handled when it comes.
  const failure = expect(saving).rejects.toMatchObject({ code: 'download_timeout' });
  // The clock may move only once the request has arrived. Ten minutes then exceed the default idle
  // limit of 180,000 ms.
  await asked;
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await failure;
}, 5_000);
