// The practice service as a child process.
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { projectRoot } from './projectRoot.mjs';
import { spawnBound } from './spawnBound.mjs';

/**
 * @typedef {object} PracticeService
 * @property {string} controlOrigin where tests change its state
 * @property {{ username: string, password: string }} login
 * @property {Record<string, string>} environment with these settings a client uses it
 * @property {() => Promise<void>} stop
 */

/**
 * Starts the built service and waits until it answers.
 * @param {string[]} [options] as `npm run service -- --help` lists them
 * @param {string} [dist]
 * @returns {Promise<PracticeService>}
 */
export async function startPracticeService(options = [], dist = join(projectRoot, 'dist')) {
  const child = spawnBound(process.execPath, [join(dist, 'service/main.js'), ...options], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(child, 'exit');
  const stop = async () => {
    child.kill();
    await ended;
  };
  const output = /** @type {import('node:stream').Readable} */ (child.stdout);
  const firstLine = once(createInterface(output), 'line');
  const [line] = await Promise.race([firstLine, ended.then(() => [''])]);
  if (!line) throw new Error('The practice service ended before it was ready.');
  const { controlOrigin, login } = JSON.parse(line);
  return { controlOrigin, login, environment: { ORVX_DEV_SERVICE: line }, stop };
}
