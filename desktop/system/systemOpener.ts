import type { Opener } from '../Desktop';
import { runProgram } from './runProgram';

/** The command by which a desktop opens a file or an address with the user's own program for it. */
function openCommand(target: string): [program: string, args: string[]] {
  if (process.platform === 'darwin') return ['open', [target]];
  // Unlike `start`, it takes the target as it is: nothing in it can become a command.
  if (process.platform === 'win32') return ['rundll32', ['url.dll,FileProtocolHandler', target]];
  return ['xdg-open', [target]];
}

async function open(target: string): Promise<string> {
  try {
    const { code, errors } = await runProgram(...openCommand(target));
    return code === 0 ? '' : errors.trim() || `The system could not open ${target}`;
  } catch (error) {
    return (error as Error).message;
  }
}

export const systemOpener: Opener = {
  openPath: open,
  async openExternal(address) {
    const error = await open(address);
    if (error) throw new Error(error);
  },
};
