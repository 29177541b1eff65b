import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { fileNameLocale } from '../system/fileNameLocale';
import { findChromium } from './findChromium';
import { ProtocolConnection } from './ProtocolConnection';

export interface RunningChromium {
  readonly connection: ProtocolConnection;
  /** Resolves when the browser has exited: with "" after a clean exit, else with the reason. */
  readonly ended: Promise<string>;
}

/**
 * Starts the browser with the debugging protocol on two pipes. The browser exits when they close, so it never outlives
 * this process.
 */
export function launchChromium(flags: string[], profile: string): RunningChromium {
  const program = findChromium();
  const child = spawn(program, ['--remote-debugging-pipe', ...flags], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: {
      ...process.env,
      ...fileNameLocale(),
      // Keeps it out of the settings of the user's own browser.
      BREAKPAD_DUMP_LOCATION: join(profile, 'Crash Reports'),
    },
  });
  const [, , complaints, commands, notices] = child.stdio;
  let lastWords = '';
  (complaints as Readable).on('data', (text) => {
    lastWords = `${lastWords}${text}`.slice(-2000);
  });
  // The last messages of pages may still be in the pipe when the process exits.
  const silent = new Promise((resolve) => (notices as Readable).once('close', resolve));
  const ended = new Promise<string>((resolve) => {
    child.on('exit', async (code, signal) => {
      await silent;
      resolve(code === 0 ? '' : `The browser ended (${signal ?? code}): ${lastWords.trim()}`);
    });
    child.on('error', (error) => resolve(`${program} could not be started: ${error.message}`));
  });
  return { connection: new ProtocolConnection(notices as Readable, commands as Writable), ended };
}
