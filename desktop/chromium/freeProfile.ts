import { readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const patience = 5000;

/**
 * Waits for an earlier browser whose host was killed: it ends by itself, but would take the new window into its
 * own last moments. What it left behind goes, or a computer with a new name would find its profile in use elsewhere.
 */
export async function freeProfile(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock');
  for (let waited = 0; waited < patience && isHeld(lock); waited += 50) await wait(50);
  rmSync(lock, { force: true });
}

/** On Linux and macOS the lock is a link that names its owner: the computer, a dash and the process. */
function isHeld(lock: string): boolean {
  try {
    const owner = readlinkSync(lock);
    const dash = owner.lastIndexOf('-');
    if (owner.slice(0, dash) !== hostname()) return false;
    process.kill(Number(owner.slice(dash + 1)), 0);
    return true;
  } catch {
    return false;
  }
}
