import { spawn } from 'node:child_process';
import type { Opener } from '../Desktop';

/** The command by which a desktop opens a file or an address with the user's own program for it. */
function openCommand(target: string): [program: string, args: string[]] {
  if (process.platform === 'darwin') return ['open', [target]];
  // Unlike `start`, it takes the target as it is: nothing in it can become a command.
  if (process.platform === 'win32') return ['rundll32', ['url.dll,FileProtocolHandler', target]];
  return ['xdg-open', [target]];
}

/**
 * Windows' own file manager, since `rundll32` loses all characters that the system's code page lacks. It splits
 * unquoted paths at commas, and its exit code says nothing.
 */
function openInExplorer(path: string): Promise<string> {
  return new Promise((resolve) => {
    const options = { stdio: 'ignore', detached: true, windowsVerbatimArguments: true } as const;
    const child = spawn('explorer.exe', [`"${path}"`], options);
    child.unref();
    child.on('spawn', () => resolve(''));
    child.on('error', ({ message }) => resolve(message));
  });
}

/** An opener that has no program for the target fails within this time. */
const START_MS = 500;

/**
 * Resolves with an error text, or with none once the program has started. `xdg-open` can stay until the opened program
 * quits, which may be after we have.
 */
function open(target: string): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(...openCommand(target), { stdio: 'ignore', detached: true });
    child.unref();
    child.on('spawn', () => setTimeout(resolve, START_MS, '').unref());
    child.on('error', ({ message }) => resolve(message));
    child.on('exit', (code) => resolve(code === 0 ? '' : `The system could not open ${target}`));
  });
}

export const systemOpener: Opener = {
  openPath: process.platform === 'win32' ? openInExplorer : open,
  async openExternal(address) {
    const error = await open(address);
    if (error) throw new Error(error);
  },
};
