/*
 * Encrypts a text in one start of the shell and decrypts it in the next, with both using one
 * keyring that is started for this file. A last start gets an address without a session bus, where
 * secrets must count as unavailable and encryption must be refused rather than done in some weaker
 * way.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchShell } from './launchShell';
import { startKeyring } from './startKeyring';

let keyring: Awaited<ReturnType<typeof startKeyring>>;
let environment: Record<string, string>;

beforeAll(async () => {
  keyring = await startKeyring();
  environment = keyring.environment;
});
// `keyring` is still unset if its start failed.
afterAll(() => keyring?.stop());

test('what one start protects, the next can read, and nobody without the keyring', async () => {
  const first = await launchShell({ environment });
  const hidden = await first.run(async ({ desktop: { secrets } }) => {
    const bytes = await secrets.encrypt('密码 123');
    // Base64 carries the bytes through the messages between host and test, which hold text.
    return { available: await secrets.available(), bytes: Buffer.from(bytes).toString('base64') };
  });
  await first.close();
  expect(hidden.available).toBe(true);
  expect(Buffer.from(hidden.bytes, 'base64').toString()).not.toContain('密码');

  const next = await launchShell({ environment });
  const read = await next.run(async ({ desktop: { secrets } }, text) => {
    const bytes = Buffer.from(text, 'base64');
    const whole = await secrets.decrypt(bytes);
    // Flips the lowest bit of byte 20, after the intact bytes have been read. Decryption must
    // reject the change instead of returning a different text.
    bytes.writeUInt8(bytes.readUInt8(20) ^ 1, 20);
    return [whole, await secrets.decrypt(bytes).catch(() => 'refused')];
  }, hidden.bytes);
  await next.close();
  expect(read).toEqual(['密码 123', 'refused']);

  const without = await launchShell({ environment: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } });
  const answers = await without.run(async ({ desktop: { secrets } }) => [
    await secrets.available(),
    await secrets.encrypt('密码').catch(() => 'refused'),
  ]);
  await without.close();
  expect(answers).toEqual([false, 'refused']);
});
