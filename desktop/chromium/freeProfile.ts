import { readFileSync, readlinkSync, rmSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

/** How long a browser may take to write everything down. */
const patience = 5000;
const moment = 50;

/**
 * Waits for an earlier browser whose host was killed: it ends by itself, but would take the new window into its
 * own last moments. One that hangs is ended, or it would keep the page storage from the next. What it left behind
 * goes too: a computer with a new name would find its profile in use elsewhere.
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
 * The browser that still runs on a profile. On Linux and macOS its lock is a link that names the computer, a dash and
 * the process; after a power cut that number may long be another program's.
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
