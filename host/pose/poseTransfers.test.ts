/*
 * Tests pose transfers at two levels. A table of cases calls the mannequin download with prepared
 * replies, varying a valid exchange and comparing the error code. The later tests go through the
 * registered channels of a host and a test service, where login, redirects, navigation and time
 * limits take part.
 */
import type { ServerResponse } from 'node:http';
import { Response } from 'undici';
import { expect, test, vi } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testCloudHost, testService } from '../cloud/testing/testService';
import { downloadPoseMannequin } from './downloadPoseMannequin';
import { registerPoseChannels } from './registerPoseChannels';

const TRANSPARENT = 'pose-mannequin-condition-v2-transparent';
/**
 * The 7 in the path matches the actor id used in these tests, so this is the account's own folder.
 */
const OBJECT = `/kivo/pose/7/mannequin/${'a'.repeat(32)}.png?versionId=1&Signature=s`;
const ADDRESS = `https://bucket.oss-cn-north.storage.test${OBJECT}`;
const custom = { source: 'custom', conditionReceiptId: 'pm_1' } as const;

/**
 * Holds just enough of a PNG for the checks: the signature, and the colour type at byte 25. The
 * default length of 40 passes the minimum of 33 for the alpha check, and colour type 2 has no
 * alpha.
 */
function png(colourType = 2, length = 40) {
  const bytes = Buffer.alloc(length);
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10]);
  bytes[25] = colourType;
  return bytes;
}

/**
 * The changes are spread last, so a case overrides single fields of a grant that is otherwise
 * valid for a minute.
 */
const access = (changes = {}) =>
  JSON.stringify({
    ...custom,
    assetId: 'a',
    conditionKind: 'mannequin',
    conditionVersion: 'pose-mannequin-condition-v1',
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
    url: ADDRESS,
    ...changes,
  });
const granting = (changes: object) => ({ access: new Response(access(changes)) });
/**
 * `replace` changes the first match only. For `=s` that is the signature, since `versionId=1`
 * doesn't match.
 */
const at = (from: string, to: string) => granting({ url: ADDRESS.replace(from, to) });
/**
 * The default type has capitals and a parameter, so the valid cases also cover how the header is
 * normalised.
 */
const picture = (bytes: Buffer, type = 'Image/PNG; q=1') => ({
  picture: new Response(bytes, { headers: { 'content-type': type } }),
});
/**
 * The header doesn't match the short body, so a refusal must come from the declared length.
 */
const declaring = (length: string) => ({
  access: new Response(access(), { headers: { 'content-length': length } }),
});
const minutesAhead = (minutes: number) => new Date(Date.now() + minutes * 60_000);
/**
 * The reply's clock, if given, becomes its date header, and the lifetime counts from there. Expiry
 * at -5 with a clock at -10 leaves five minutes and passes; expiry at 5 with a clock at -7 leaves
 * twelve, over the ten plus one of tolerance. Without a clock, this computer's time counts with no
 * tolerance, so 11 is too long.
 */
const expiringIn = (minutes: number, replyClock?: Date) => ({
  access: new Response(access({ expiresAt: minutesAhead(minutes).toISOString() }), {
    headers: replyClock && { date: replyClock.toUTCString() },
  }),
});

interface Case {
  request?: object;
  access?: Response;
  picture?: Response;
  storageDomain?: string;
}

// The last column is the code without its prefix. The overlong access is padded with spaces, which
// JSON allows, so only its 16385 bytes against a limit of 16384 can fail it.
test.each<[string, Case, string]>([
  ['a valid mannequin', {}, 'ok'],
  ['an escaped object path', at('/mannequin/', '%2fmannequin%2F'), 'ok'],
  [
    'a transparent one with alpha',
    { ...granting({ conditionVersion: TRANSPARENT }), ...picture(png(6)) },
    'ok',
  ],
  ['an unknown source', { request: { source: 'url', url: ADDRESS } }, 'ID_INVALID'],
  ['an id that is a path', { request: { source: 'template', templateId: '../x' } }, 'ID_INVALID'],
  ['a refused access', { access: new Response('{}', { status: 403 }) }, 'DOWNLOAD_FAILED'],
  ['an empty access', { access: new Response('') }, 'EMPTY'],
  ['an access one byte too long', { access: new Response(access().padEnd(16_385)) }, 'TOO_LARGE'],
  ['a declared length over the limit', declaring('16385'), 'TOO_LARGE'],
  ['a malformed length', declaring('1e3'), 'TOO_LARGE'],
  ['an access that is no JSON', { access: new Response('<') }, 'ACCESS_INVALID'],
  ['another receipt', granting({ conditionReceiptId: 'pm_2' }), 'ACCESS_INVALID'],
  ['an unknown version', granting({ conditionVersion: 'v3' }), 'ACCESS_INVALID'],
  ['an expired access', expiringIn(-1), 'ACCESS_INVALID'],
  ['an access that lives too long', expiringIn(11), 'ACCESS_INVALID'],
  ['an access for a computer whose clock is fast', expiringIn(-5, minutesAhead(-10)), 'ok'],
  ['an access for a computer whose clock is slow', expiringIn(20, minutesAhead(10)), 'ok'],
  ['an access that the service itself calls expired', expiringIn(3, minutesAhead(5)), 'ACCESS_INVALID'],
  ['an access that lives too long for the service', expiringIn(5, minutesAhead(-7)), 'ACCESS_INVALID'],
  ['plain http', at('https', 'http'), 'ACCESS_INVALID'],
  ['a port', at('.test', '.test:8443'), 'ACCESS_INVALID'],
  ['a login', at('//', '//me@'), 'ACCESS_INVALID'],
  ['a fragment', at('=s', '=s#part'), 'ACCESS_INVALID'],
  ['a foreign domain', at('storage.test', 'storage.test.evil.test'), 'ACCESS_INVALID'],
  ['a host without a bucket', at('bucket.', ''), 'ACCESS_INVALID'],
  ['no storage domain set', { storageDomain: '' }, 'ACCESS_INVALID'],
  ["another account's folder", at('/7/', '/8/'), 'ACCESS_INVALID'],
  ['two versions', at('versionId=1', 'versionId=1&versionId=2'), 'ACCESS_INVALID'],
  ['no signature', at('=s', '='), 'ACCESS_INVALID'],
  ['a JPEG reply', picture(png(), 'image/jpeg'), 'IMAGE_INVALID'],
  ['bytes that are no PNG', picture(Buffer.alloc(40)), 'IMAGE_INVALID'],
  ['a picture over 20 MiB', picture(png(2, 20 * 1024 * 1024 + 1)), 'TOO_LARGE'],
  ['a transparent one without alpha', granting({ conditionVersion: TRANSPARENT }), 'ALPHA_REQUIRED'],
])(
  'mannequin download: %s',
  async (_name, { request = custom, storageDomain = 'storage.test', ...given }, code) => {
    // The order matters: the first fetch takes the access and the second the picture. A case that
    // is refused early leaves the rest unused.
    const replies = [given.access ?? new Response(access()), given.picture ?? picture(png()).picture];
    const outcome = await downloadPoseMannequin(request, {
      baseUrl: 'https://service.test',
      accessToken: 'token',
      actorId: 7,
      storageDomain,
      developmentHost: null,
      assertCurrent() {},
      signal: new AbortController().signal,
      fetch: async () => replies.shift() as Response,
    }).then(
      () => 'ok',
      (error) => error.message.replace('POSE_MANNEQUIN_', ''),
    );
    expect(outcome).toBe(code);
  },
);

/**
 * The service answers the account and access requests itself and leaves the rest to the caller.
 * `tokens` keeps the authorization header sent to each address, or undefined if there was none.
 */
async function hostWithService(sendPicture: (response: ServerResponse) => void) {
  const tokens: Record<string, string | undefined> = {};
  const service = await testService(({ url = '', headers }, response) => {
    tokens[url] = headers.authorization;
    if (url === '/account/me') response.end('{"actor_user_id":7}');
    else if (url.endsWith('/access')) response.end(access({ url: `https://${service.name}${OBJECT}` }));
    else sendPicture(response.setHeader('content-type', 'image/png'));
  });
  const host = testCloudHost(service);
  registerPoseChannels(host);
  return { host, tokens, bind: () => host.call(channels.platformAccountSession.bind, 'token') };
}

test('transfers need the bound login, and keep it from the storage', async () => {
  const { host, tokens, bind } = await hostWithService((response) => response.end(png()));
  await expect(host.call(channels.poseDownloadMannequin, custom)).rejects.toThrow('SESSION_STALE');
  await bind();
  await expect(host.callFromFrame(channels.poseDownloadMannequin, custom)).rejects.toThrow(
    'UNTRUSTED_SENDER',
  );
  expect(await host.call(channels.poseDownloadMannequin, custom)).toEqual(png());
  expect(await host.call(channels.poseDownloadAsset, { assetId: 'a' })).toEqual(png());
  // The access request carried the token, while the request for the stored object came without
  // one.
  expect(tokens).toMatchObject({ '/client/pose/assets/a/access': 'Bearer token', [OBJECT]: undefined });
});

test('a redirect fails the download, and a navigation drops its result', async () => {
  let send = (response: ServerResponse) => response.writeHead(302, { location: '/account/me' }).end();
  // The wrapper looks up `send` at each request, so the replacement below takes effect on the
  // running service.
  const { host, bind } = await hostWithService((response) => send(response));
  await bind();
  await expect(host.call(channels.poseDownloadAsset, { assetId: 'a' })).rejects.toThrow('fetch failed');
  send = (response) => {
    // The page moves on while the picture is still awaited. The reply itself is valid, so only the
    // navigation can fail the call.
    host.navigate('elsewhere');
    return response.end(png());
  };
  await expect(host.call(channels.poseDownloadMannequin, custom)).rejects.toThrow('UNTRUSTED_SENDER');
});

test('a large photo has time to be uploaded over a slow line', async () => {
  const { host, bind } = await hostWithService((response) => response.end('{}'));
  await bind();
  // The spy still calls through, and its last call holds the limit set for the upload. Sending 20
  // MiB in 300 seconds takes about 70 kB a second, so a slower line needs a longer limit.
  const limits = vi.spyOn(AbortSignal, 'timeout');
  const photo = { kind: 'customer', filename: 'a.png', mime: 'image/png' } as const;
  await host.call(channels.poseUploadAsset, { ...photo, bytes: png(2, 20 * 1024 * 1024) });
  expect(limits.mock.lastCall?.[0]).toBeGreaterThan(300_000);
});
