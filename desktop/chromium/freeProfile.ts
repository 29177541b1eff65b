import { readFileSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** How long an exiting browser may take to flush its profile. */
const patience = 5000;
const moment = 50;

/**
 * Waits for the browser of a killed host to exit, since it would otherwise receive the new window. Kills one that
 * hangs, which would keep page storage locked. Also removes stale lock files, which block the profile after the
 * computer is renamed.
 */
export async function freeProfile(profile: string): Promise<void> {
  const lock = join(profile, 'SingletonLock');
  let owner = ownerOf(lock, profile);
  for (let waited = 0; owner && waited < patience + 1000; waited += moment) {
    if (waited === patience && process.platform === 'linux') process.kill(owner, 'SIGKILL');
    await wait(moment);
    owner = ownerOf(lock, profile);
  }
  rmSync(lock, { force: true });
}

/**
 * The browser still running on a profile. On Linux and macOS the lock is a symlink to "host-pid"; after a power cut
 * that pid may belong to another program.
 */
function ownerOf(lock: string, profile: string): number | null {
  try {
    const name = readlinkSync(lock);
    const dash = name.lastIndexOf('-');
    const owner = Number(name.slice(dash + 1));
    if (name.slice(0, dash) !== hostname()) return null;
    process.kill(owner, 0);
    const isOther =
      process.platform === 'linux' && !readFileSync(`/proc/${owner}/cmdline`, 'utf8').includes(profile);
    return isOther ? null : owner;
  } catch {
    return null;
  }
}
