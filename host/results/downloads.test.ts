import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { RequestListener, ServerResponse } from 'node:http';
import { brotliCompressSync, gzipSync } from 'node:zlib';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testHost } from '../bridge/testing/testHost';
import { registerCloudChannels } from '../cloud/registerCloudChannels';
import { testServer } from '../cloud/testing/testService';
import { contentFault } from '../files/contentFault';
import { contentOfBytes } from '../files/FileContent';
import { fetchAssetBuffer } from './assetSource';
import { registerResultChannels } from './registerResultChannels';

// A standstill is noticed sooner than in the client.
const waits = vi.hoisted(() => ({ longestMs: 1_500 }));
vi.mock('node:timers/promises', async (load) => {
  const { setTimeout } = await load<typeof import('node:timers/promises')>();
  return { setTimeout: (milliseconds: number) => setTimeout(Math.min(milliseconds, waits.longestMs)) };
});

const noise = (side: number) =>
  sharp(randomBytes(side * side * 3), { raw: { width: side, height: side, channels: 3 } });
const png = await noise(200).png().toBuffer();
const half = (bytes: Buffer) => bytes.subarray(0, bytes.length >> 1);

/** A host whose configured service is on this computer. */
async function start(answer: RequestListener) {
  const origin = await testServer(answer);
  const host = testHost({ cloudApiBaseUrl: origin });
  registerCloudChannels(host);
  registerResultChannels(host);
  const save = async (url: string) => {
    const { savedPaths } = await host.call(channels.saveGeneratedImages, {
      images: [url],
      outputDir: host.userData,
    });
    return savedPaths[0] ? readFileSync(savedPaths[0]) : null;
  };
  return { host, origin, save };
}

it.each(['png', 'jpeg', 'webp', 'gif', 'avif'] as const)(
  '%s: whole with a label appended, and not when cut',
  async (format) => {
    const bytes = await noise(64).toFormat(format).toBuffer();
    const variants = [
      bytes,
      Buffer.concat([bytes, Buffer.alloc(70_000, 'label')]),
      half(bytes),
      bytes.subarray(0, -9),
    ];
    const verdicts = await Promise.all(variants.map((each) => contentFault(contentOfBytes(each), '')));
    expect(verdicts).toEqual([undefined, undefined, 'content_incomplete', 'content_incomplete']);
  },
);

it('the end of a thumbnail is not the end of its JPEG', async () => {
  const [thumbnail, picture] = await Promise.all([noise(8).jpeg().toBuffer(), noise(64).jpeg().toBuffer()]);
  const header = Buffer.from([0xff, 0xd8, 0xff, 0xe1, 0, 0]);
  header.writeUInt16BE(thumbnail.length + 2, 4);
  const cut = Buffer.concat([header, thumbnail, half(picture).subarray(2)]);
  expect(await contentFault(contentOfBytes(cut), 'image/jpeg')).toBe('content_incomplete');
});

const pixel = await noise(1).gif().toBuffer();
const asPng = { 'content-type': 'image/png' };

it.each<[string, number, Record<string, string>, Buffer | string, boolean]>([
  ['JSON', 200, asPng, '{"code":500,"message":"稍后重试"}', false],
  ['XML', 200, { 'content-type': 'application/xml' }, '<?xml version="1.0"?><Error/>', false],
  ['untyped HTML', 200, {}, '\ufeff\n<!doctype html><p>登录', false],
  ['half a picture without a length', 200, asPng, half(png), false],
  ['a single pixel', 200, { 'content-type': 'image/gif' }, pixel, false],
  ['undeclared gzip', 200, asPng, gzipSync(png), false],
  ['cut gzip', 200, { 'content-encoding': 'gzip' }, half(gzipSync(png)), false],
  ['202', 202, {}, randomBytes(99), false],
  ['206', 206, { 'content-range': 'bytes 0-98/200' }, randomBytes(99), false],
  ['206 with all of it', 206, { 'content-range': `bytes 0-${png.length - 1}/${png.length}` }, png, true],
  ['gzip', 200, { 'content-encoding': 'gzip' }, gzipSync(png), true],
  ['brotli', 200, { 'content-encoding': 'br' }, brotliCompressSync(png), true],
  ['a picture that is declared as HTML', 200, { 'content-type': 'text/html' }, png, true],
])('a first answer of %s still ends in the whole picture', async (_, status, headers, body, isUsable) => {
  let calls = 0;
  const { host, origin, save } = await start((_request, response) => {
    calls += 1;
    if (calls === 1) response.writeHead(status, headers).write(body);
    response.end(calls === 1 ? undefined : png);
  });
  const fetchBytes = async (url: string) => Buffer.from((await fetchAssetBuffer(host, url)).bytes);
  for (const download of [save, fetchBytes]) {
    calls = 0;
    expect([(await download(`${origin}/a.png`))?.equals(png), calls]).toEqual([true, isUsable ? 1 : 2]);
  }
});

it('a page gets neither half a picture, an error document, nor a part that it did not ask for', async () => {
  const subtitles = '1\n00:00:00,000 --> 00:00:02,000\n<i>保温杯</i>';
  const { host, origin } = await start(({ url }, response) => {
    if (url === '/subtitles') return void response.end(subtitles);
    if (url === '/error')
      return void response.writeHead(200, asPng).end('{"code":40301,"message":"expired"}');
    if (url === '/part') response.writeHead(206, { 'content-range': 'bytes 0-98/200' }).end(randomBytes(99));
    else response.end({ '/half': half(png), '/pixel': pixel }[url ?? ''] ?? png);
  });
  const isOk = async (path: string, more = {}) =>
    (await host.call(channels.downloadBinary, { url: origin + path, ...more })).ok;
  expect(await isOk('/whole')).toBe(true);
  expect(await isOk('/part', { headers: { Range: 'bytes=0-98' } })).toBe(true);
  expect(await isOk('/subtitles', { expected: 'text' })).toBe(true);
  expect(await isOk('/pixel')).toBe(true);
  expect(await isOk('/pixel', { expected: 'result' })).toBe(false);
  for (const path of ['/half', '/part', '/error', '/subtitles']) expect(await isOk(path), path).toBe(false);
  expect(await isOk('/error', { expected: 'text' })).toBe(false);
});

it('a few results are downloaded at a time, however many are saved at once', async () => {
  const waiting: ServerResponse[] = [];
  let most = 0;
  const { origin, save } = await start((_request, response) => {
    most = Math.max(most, waiting.push(response));
    if (waiting.length === 4) setTimeout(() => waiting.splice(0).map((each) => each.end(png)), 50);
  });
  const saved = await Promise.all(Array.from({ length: 12 }, (_, index) => save(`${origin}/${index}.png`)));
  expect([saved.filter(Boolean).length, most]).toEqual([12, 4]);
});

it('downloads that stand still hold back no others, and are finished all the same', async () => {
  const silent: ServerResponse[] = [];
  const { origin, save } = await start(({ url }, response) => {
    if (url === '/new.png') response.end(png);
    else silent.push(response);
  });
  const old = Promise.all(Array.from({ length: 4 }, (_, index) => save(`${origin}/${index}.png`)));
  await expect.poll(() => silent.length).toBe(4);
  expect(await save(`${origin}/new.png`)).toEqual(png);
  for (const response of silent) response.end(png);
  expect((await old).every(Boolean)).toBe(true);
});

it('downloads that trickle hold back no others for good', async () => {
  waits.longestMs = 300;
  const slow: ServerResponse[] = [];
  let isSlow = true;
  const { origin, save } = await start(({ url }, response) => {
    if (url === '/new.png' || !isSlow) response.end(png);
    else slow.push(response.writeHead(200, asPng));
  });
  const trickle = setInterval(() => slow.map((response) => response.write('x')), 10);
  onTestFinished(() => {
    clearInterval(trickle);
    waits.longestMs = 1_500;
  });
  const old = Array.from({ length: 4 }, (_, index) => save(`${origin}/${index}.png`));
  await expect.poll(() => slow.length).toBe(4);
  expect(await save(`${origin}/new.png`)).toEqual(png);
  isSlow = false;
  for (const response of slow) response.destroy();
  expect((await Promise.all(old)).every(Boolean)).toBe(true);
});

it('no download reaches a private address or reads beyond the limit, also after a redirect', async () => {
  let asked = 0;
  const inside = await testServer((_request, response) => {
    asked += 1;
    response.end(png);
  });
  const { host, origin, save } = await start(({ url }, response) => {
    if (url === '/huge') response.writeHead(200, { 'content-length': 2 ** 29 + 1 }).write(png);
    else response.writeHead(302, { location: inside }).end();
  });
  for (const url of [
    inside,
    `${origin}/moved`,
    'http://10.0.0.1/',
    'http://169.254.0.1/',
    `${origin}/huge`,
  ]) {
    const code = url.endsWith('huge') ? 'asset_too_large' : 'address_not_public';
    await expect(fetchAssetBuffer(host, url), url).rejects.toMatchObject({ code });
    expect(await host.call(channels.downloadBinary, { url }), url).toMatchObject({ ok: false, status: 0 });
    expect(await save(url), url).toBeNull();
  }
  expect(asked).toBe(0);
});
