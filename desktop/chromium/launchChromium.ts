import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { findChromium } from './findChromium';
import { ProtocolConnection } from './ProtocolConnection';

export interface RunningChromium {
  readonly connection: ProtocolConnection;
  readonly process: ChildProcess;
  /** Settles when the browser and its windows are gone. */
  readonly ended: Promise<void>;
}

/**
 * Starts the browser with its debugging protocol on two pipes. They tie the two processes together: when
 * this one dies, however suddenly, the browser ends by itself.
 */
export function launchChromium(flags: string[]): RunningChromium {
  const child = spawn(findChromium(), ['--remote-debugging-pipe', ...flags], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  const [, , , commands, notices] = child.stdio;
  const ended = new Promise<void>((resolve, reject) => {
    child.on('exit', () => resolve());
    child.on('error', reject);
  });
  return {
    connection: new ProtocolConnection(notices as Readable, commands as Writable),
    process: child,
    ended,
  };
}
