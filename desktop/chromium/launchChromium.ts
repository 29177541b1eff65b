import { spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { fileNameLocale } from '../system/fileNameLocale';
import { findChromium } from './findChromium';
import { ProtocolConnection } from './ProtocolConnection';

export interface RunningChromium {
  readonly connection: ProtocolConnection;
  /** Settles when the browser and its windows are gone: with "" when it ended in order, else with the reason. */
  readonly ended: Promise<string>;
}

/**
 * Starts the browser with its debugging protocol on two pipes. They tie the two processes together: when
 * this one dies, however suddenly, the browser ends by itself.
 */
export function launchChromium(flags: string[], profile: string): RunningChromium {
  const program = findChromium();
  const child = spawn(program, ['--remote-debugging-pipe', ...flags], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    env: {
      ...process.env,
      ...fileNameLocale(),
      // Otherwise among the settings of the user's own browser.
      BREAKPAD_DUMP_LOCATION: join(profile, 'Crash Reports'),
    },
  });
  const [, , complaints, commands, notices] = child.stdio;
  let lastWords = '';
  (complaints as Readable).on('data', (text) => {
    lastWords = `${lastWords}${text}`.slice(-2000);
  });
  // What the pages said last may still be on its way when the process is gone.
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
