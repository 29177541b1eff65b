/*
 * Starts a program without a shell, gathers both output streams as text and resolves once they
 * have closed. A nonzero exit is an ordinary result, which the caller must judge by `code`.
 */
import { spawn } from 'node:child_process';

export interface ProgramEnd {
  /**
   * Null when a signal ended the program.
   */
  code: number | null;
  output: string;
  errors: string;
}

interface ProgramOptions {
  environment?: Record<string, string>;
  /** Kill the program when this process exits. */
  endsWithUs?: boolean;
}

/** Runs a system program until it exits. Rejects only when it can't be started. */
export function runProgram(
  program: string,
  args: string[],
  { environment = {}, endsWithUs = false }: ProgramOptions = {},
): Promise<ProgramEnd> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: { ...process.env, ...environment },
    });
    let output = '';
    let errors = '';
    // Decoding in the stream keeps characters whole that are split between two chunks.
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errors += text;
    });
    const end = () => void child.kill();
    if (endsWithUs) process.once('exit', end);
    child.on('error', reject);
    // Unlike `exit`, `close` comes after the streams have ended, so no output is lost.
    child.on('close', (code) => {
      process.off('exit', end);
      resolve({ code, output, errors });
    });
  });
}
