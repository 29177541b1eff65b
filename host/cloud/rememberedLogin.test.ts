/*
 * Tests the remembered login through its channels, on a test host with its own data folder. The
 * first two tests cover what comes back when encryption, decryption or the file itself fails. The
 * last two cover timing: saving, clearing and quitting go through one queue, so they are started
 * here without waiting for the save.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { channels } from '../../contracts/bridge/channels';
import { testCloudHost } from './testing/testService';

const nothing = { username: '', password: '' };

test('a remembered login is restored, and its password is not stored in plain text', async () => {
  const host = testCloudHost();
  const file = join(host.userData, 'remembered_login_v1.json');
  // The spaces show that the name is trimmed while the password is kept exactly as typed.
  await host.call(channels.saveRememberedLogin, { username: ' seller ', password: ' pass word ' });
  expect(await host.call(channels.readRememberedLogin)).toEqual({
    username: 'seller',
    password: ' pass word ',
  });
  const { password } = JSON.parse(await readFile(file, 'utf8'));
  // Decoded first, because base64 alone would already hide the word 'pass'.
  expect(Buffer.from(password, 'base64').toString()).not.toContain('pass');

  host.desktop.secretsAvailable = false;
  expect(await host.call(channels.readRememberedLogin)).toEqual({ username: 'seller', password: '' });
  // Saving without encryption removes the stored login, so the next read lacks even the name.
  await host.call(channels.saveRememberedLogin, { username: 'seller', password: 'new' });
  expect(await host.call(channels.readRememberedLogin)).toEqual(nothing);
});

test('a password that cannot be decrypted gives no login', async () => {
  const host = testCloudHost();
  await host.call(channels.saveRememberedLogin, { username: 'seller', password: 'x' });
  // The name could still be read, but a failed decryption drops both fields.
  host.desktop.secrets.decrypt = () => Promise.reject(new Error('another user'));
  expect(await host.call(channels.readRememberedLogin)).toEqual(nothing);
  // A file cut off in the middle of its JSON reads as no login instead of throwing.
  await writeFile(join(host.userData, 'remembered_login_v1.json'), '{');
  expect(await host.call(channels.readRememberedLogin)).toEqual(nothing);
  await host.call(channels.clearRememberedLogin);
  // The file is already gone, and clearing again still succeeds.
  expect(await host.call(channels.clearRememberedLogin)).toEqual({ ok: true });
});

test('a login that is forgotten while it is still being written stays forgotten', async () => {
  const host = testCloudHost();
  const saving = host.call(channels.saveRememberedLogin, { username: 'seller', password: 'x' });
  await Promise.all([saving, host.call(channels.clearRememberedLogin)]);
  expect(await host.call(channels.readRememberedLogin)).toEqual(nothing);
});

test('quitting waits for a login that is still being stored', async () => {
  const host = testCloudHost();
  void host.call(channels.saveRememberedLogin, { username: 'seller', password: 'x' });
  // The save isn't awaited. The quit step queues behind it and so ends only after the file is
  // written.
  await host.desktop.runQuitSteps();
  expect(await readFile(join(host.userData, 'remembered_login_v1.json'), 'utf8')).toContain('seller');
});
