// A screen in memory, with a small window manager, for machines and tests without one.
// Usage: node scripts/virtualDisplay.mjs COMMAND [ARGUMENT …] runs a command on a screen of its own.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { spawnBound } from './spawnBound.mjs';

/** @returns {Promise<{ display: string, stop: () => void }>} `display` is the value for DISPLAY */
export async function startVirtualDisplay() {
  const options = ['-displayfd', '3', '-screen', '0', '1920x1080x24', '-nolisten', 'tcp', '-noreset'];
  const screen = spawnBound('Xvfb', options, { stdio: ['ignore', 'ignore', 'pipe', 'pipe'] });
  const display = `:${await firstLine(screen, 3)}`;

  // Windows get their places and sizes from the manager, so nothing may open before it is there.
  const manager = spawnBound('openbox', ['--sm-disable', '--startup', 'echo ready'], {
    env: { ...process.env, DISPLAY: display },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const stop = () => {
    manager.kill();
    screen.kill();
  };
  await firstLine(manager, 1).catch((error) => {
    stop();
    throw error;
  });
  return { display, stop };
}

/**
 * @param {import('node:child_process').ChildProcess} child
 * @param {1 | 3} descriptor
 * @returns {Promise<string>}
 */
async function firstLine(child, descriptor) {
  const output = /** @type {import('node:stream').Readable} */ (child.stdio[descriptor]);
  let complaint = '';
  child.stderr?.on('data', (text) => {
    complaint += text;
  });
  const ended = once(child, 'exit').then(() => {
    throw new Error(`The virtual display could not be started. ${complaint.trim()}`);
  });
  const [line] = await Promise.race([once(output, 'data'), ended]);
  ended.catch(() => {});
  return String(line).trim();
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [command, ...argv] = process.argv.slice(2);
  if (!command) throw new Error('Name the command to run on the virtual screen.');
  const { display, stop } = await startVirtualDisplay();
  const child = spawn(command, argv, { stdio: 'inherit', env: { ...process.env, DISPLAY: display } });
  const [code] = await once(child, 'exit');
  stop();
  process.exit(code ?? 1);
}
