import { cpSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from '../../scripts/build.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';

/** Once for all tests in the real client: builds it. */
export default async function prepareClients(): Promise<() => void> {
  await build();
  // The tests use a copy, so that a build beside them changes nothing under them. It lies in the project's
  // folder, since the programs find their packages from there.
  const cache = join(projectRoot, '.cache');
  const dist = join(cache, `clients-${process.pid}`);
  mkdirSync(dist, { recursive: true });
  removeLeftovers(cache);
  cpSync(join(projectRoot, 'dist'), dist, { recursive: true });
  process.env.ORVX_TEST_DIST = dist;
  return () => rmSync(dist, { recursive: true, force: true });
}

/** Copies of test runs that were cut off; each carries the number of the process that it was made for. */
function removeLeftovers(cache: string): void {
  for (const name of readdirSync(cache)) {
    const pid = /-(\d+)$/.exec(name)?.[1];
    if (pid && !isRunning(Number(pid))) rmSync(join(cache, name), { recursive: true, force: true });
  }
}

function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch {
    return false;
  }
}
