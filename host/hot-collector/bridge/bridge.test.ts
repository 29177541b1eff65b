/*
 * Tests the bridge from the request of an extension to the local store and the cloud, along with
 * its pairing and login rules. Most tests send requests through `testCollector`, which comes with
 * a paired extension and a login. The tests of overlapping dialogs and saves call
 * `createExtensionPairing` directly, with steps whose promises they settle themselves, because the
 * order of events matters there.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../../contracts/bridge/channels';
import { testHost } from '../../bridge/testing/testHost';
import { pairedOrigin, rows, testCollector } from '../testing/testCollector';
import { initializeBridgePairing } from './bridgePairing';
import { bridgeState, startHotCollectorBridge } from './bridgeServer';
import { createExtensionPairing } from './createExtensionPairing';

/**
 * A valid extension ID that isn't paired at first: 32 letters between a and p.
 */
const newOrigin = `chrome-extension://${'b'.repeat(32)}`;
const pairingsFile = 'hot_collector_paired_extensions_v1.json';

// The first three rows lack a paired origin: none at all, a website, and an unknown extension. The
// last two show that forbidden field names are found in nested objects, whatever their case or
// surrounding spaces.
test.each<[string, unknown, Record<string, string>, number]>([
  ['origin_not_allowed', {}, {}, 403],
  ['origin_not_allowed', {}, { origin: 'https://shop.example.com' }, 403],
  ['origin_not_allowed', {}, { origin: newOrigin }, 403],
  ['authorization_not_allowed', {}, { origin: pairedOrigin, authorization: 'Bearer x' }, 400],
  ['invalid_json', '{', { origin: pairedOrigin }, 400],
  ['account_id_not_allowed', { items: [{ Account_ID: 1 }] }, { origin: pairedOrigin }, 400],
  ['sensitive_field_not_allowed', { filter_snapshot: [{ ' Cookie': 1 }] }, { origin: pairedOrigin }, 400],
])('a post is refused with %s (case %#)', async (detail, body, headers, httpStatus) => {
  const { bridge, store, cloud } = await testCollector();
  expect(await bridge('batches', body, headers)).toMatchObject({ httpStatus, detail });
  // A refusal must come before any effect: no batch is stored and the cloud is not called.
  expect([(await store()).batches, cloud.calls]).toEqual([[], []]);
});

test('a body may have 50 MiB and no more', async () => {
  const { bridge } = await testCollector();
  // 50 × 1024 × 1024 bytes, as each space is one byte. The second post is a single byte longer.
  const largest = ' '.repeat(52_428_800);
  expect(await bridge('batches', largest)).toMatchObject({ httpStatus: 200 });
  expect(await bridge('batches', `${largest} `)).toMatchObject({
    httpStatus: 413,
    detail: 'request_body_too_large',
  });
});

test('only the main document sets the login, which ends with that document', async () => {
  const { host, bridge } = await testCollector();
  // The call from a frame must fail and leave the existing login in place, which the status then
  // shows as enabled.
  expect(await host.callFromFrame(channels.setHotCollectorBridgeSession, { accessToken: '' })).toMatchObject({
    ok: false,
  });
  expect(await bridge('status')).toMatchObject({ status: 'enabled', cloud_chunk_size: 450 });
  host.navigate('elsewhere');
  expect(await bridge('batches', {})).toMatchObject({ httpStatus: 401 });
});

test('only an explicit approval pairs an extension', async () => {
  const { host, bridge } = await testCollector();
  const ask = async (route: string, origin = newOrigin) =>
    (await bridge(route, undefined, { origin })).httpStatus;
  // The probe needs no pairing. An ID with a q is no extension ID, so it is refused without a
  // dialog.
  expect([await ask('health'), await ask('status', newOrigin.replace(/b$/, 'q'))]).toEqual([200, 403]);
  expect(host.desktop.dialogsShown).toEqual([]);
  // Another ID than `newOrigin`, because a refusal would keep `newOrigin` from asking again for
  // five minutes.
  expect(await ask('status', newOrigin.replace(/b$/, 'c'))).toBe(403);
  host.desktop.answers.message.push(1);
  expect(await ask('status')).toBe(200);
  expect(JSON.parse(await readFile(join(host.userData, pairingsFile), 'utf8'))).toContain(newOrigin);
});

test('stored pairings are loaded, and revoking them stops a running push', async () => {
  const { host, bridge, cloud } = await testCollector();
  // The website in the file must be dropped on loading, although it was stored as approved.
  await writeFile(join(host.userData, pairingsFile), JSON.stringify([newOrigin, 'https://shop.example.com']));
  let manage = () => {};
  host.desktop.menus.addApplicationEntry = ({ run }) => {
    manage = run;
  };
  await initializeBridgePairing(host);
  expect(await bridge('batches', {}, { origin: 'https://shop.example.com' })).toMatchObject({
    httpStatus: 403,
  });
  // Closes the dialog without revoking. The pairing stays, and the entry must be able to open
  // again below.
  await manage();
  // Revokes all pairings while the first chunk is being answered. 451 rows need two chunks of at
  // most 450, so a single cloud call proves that the push stopped.
  cloud.answer = async () => {
    host.desktop.answers.message.push(1);
    await manage();
    return [200, {}];
  };
  expect(await bridge('batches', { products: rows(451) }, { origin: newOrigin })).toMatchObject({
    httpStatus: 409,
  });
  expect(cloud.calls).toHaveLength(1);
  expect(await readFile(join(host.userData, pairingsFile), 'utf8')).toBe('[]');
});

test('overlapping requests share a dialog, and an approval that is not saved does not count', async () => {
  const approved = new Set<string>();
  let dialogs = 0;
  const pairing = createExtensionPairing(approved, {
    confirm: async () => ++dialogs > 0,
    persist: () => Promise.reject(new Error('disk full')),
  });
  await expect(Promise.all([pairing.request(newOrigin), pairing.request(newOrigin)])).rejects.toThrow(
    'disk full',
  );
  // Asks once more after the failed save. The origin now counts as refused, so the number of
  // dialogs stays at one.
  await pairing.request(newOrigin);
  expect([dialogs, approved.size]).toEqual([1, 0]);
});

test('a pairing that is revoked while it is saved does not count', async () => {
  const approved = new Set<string>();
  let written = () => {};
  const pairing = createExtensionPairing(approved, {
    confirm: async () => true,
    persist: () =>
      new Promise((resolve) => {
        written = resolve;
      }),
  });
  const paired = pairing.request(newOrigin);
  // Lets the confirmation settle, so that the save has begun and `written` is set.
  await new Promise(setImmediate);
  // Revoking saves as well and overwrites `written`, so the function that ends the first save is
  // kept here.
  const finishSaving = written;
  // Not awaited, as nothing ends this second save.
  void pairing.revoke();
  finishSaving();
  await paired;
  expect(approved.size).toBe(0);
});

test('a port in use is reported in the state', async () => {
  const { port } = bridgeState((await testCollector()).host);
  const second = testHost();
  // The first host already listens on this port. Starting must not reject; the failure shows only
  // in the state.
  await startHotCollectorBridge(second, port);
  expect(bridgeState(second)).toMatchObject({
    running: false,
    error: `端口 ${port} 已被占用，爆款采集插件桥接启动失败`,
  });
});

test('one dialog is open at a time, and a refused extension does not bring it back at its next poll', async () => {
  const answers: ((trust: boolean) => void)[] = [];
  const pairing = createExtensionPairing(new Set(), {
    confirm: () => new Promise((answer) => answers.push(answer)),
    persist: async () => {},
  });
  const first = pairing.request(newOrigin);
  // Returns at once without a dialog, since the open one belongs to another extension.
  await pairing.request(pairedOrigin);
  expect(answers).toHaveLength(1);
  answers[0]?.(false);
  await first;
  await pairing.request(newOrigin);
  expect(answers).toHaveLength(1);
  pairing.forgetRefusals();
  // Not awaited, as nobody answers this dialog. It opens before `request` returns, so the count
  // can be checked directly.
  void pairing.request(newOrigin);
  expect(answers).toHaveLength(2);
});
