import { spawn } from 'node:child_process';
import { projectRoot } from './projectRoot.mjs';

/**
 * Runs a command to its end and shows what it said only when it failed.
 * @param {string[]} command
 * @param {{ cwd?: string, environment?: Record<string, string> }} [options]
 * @returns {Promise<void>}
 */
export function runQuietly([program = '', ...argv], { cwd = projectRoot, environment } = {}) {
  return new Promise((resolve, reject) => {
    const child = spawn(program, argv, {
      cwd,
      env: { ...process.env, ...environment },
      stdio: ['ignore', 'pipe', 'pipe'],
      // npm is a batch file there.
      shell: process.platform === 'win32' && program === 'npm',
    });
    let said = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (text) => {
        said += text;
      });
    }
    child.on('error', (error) => reject(new Error(`${program}: ${error.message}`)));
    child.on('close', (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${said}\n"${[program, ...argv].join(' ')}" failed, see above.`));
    });
  });
}
