import { cpSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { build } from '../../scripts/build.mjs';
import { projectRoot } from '../../scripts/projectRoot.mjs';
import { startVirtualDisplay } from '../../scripts/virtualDisplay.mjs';

/** Once for all tests in the real client: builds it, and gives them a screen that is nobody's own. */
export default async function prepareClients(): Promise<() => void> {
  await build();
  // The tests use a copy, so that a build beside them changes nothing under them. It lies in the project's
  // folder, since the programs find their packages from there.
  const dist = join(projectRoot, '.cache', `clients-${process.pid}`);
  mkdirSync(dist, { recursive: true });
  cpSync(join(projectRoot, 'dist'), dist, { recursive: true });
  process.env.ORVX_TEST_DIST = dist;
  const { display, stop } = await startVirtualDisplay();
  process.env.DISPLAY = display;
  return () => {
    stop();
    rmSync(dist, { recursive: true, force: true });
  };
}
