/*
 * Starts a message bus and a keyring service on it, waits for the first output of each, and
 * returns the environment that leads a program to them together with a way to stop both.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A session bus of its own, with an unlocked keyring. */
export async function startKeyring() {
  const home = mkdtempSync(join(tmpdir(), 'keyring-'));
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address']);
  const [address] = await once(bus.stdout, 'data');
  // The temporary home keeps the keyring's files apart from those of the real user. The address is
  // printed with a line break, which `trim` removes.
  const environment = { HOME: home, XDG_DATA_HOME: home, DBUS_SESSION_BUS_ADDRESS: String(address).trim() };
  const keyring = spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    env: { ...process.env, ...environment },
  });
  // `--unlock` reads the password from standard input up to its end, so the stream must be closed.
  keyring.stdin.end('password of the user');
  await once(keyring.stdout, 'data');
  return {
    environment,
    stop(): void {
      for (const service of [bus, keyring]) service.kill();
      rmSync(home, { recursive: true, force: true });
    },
  };
}
