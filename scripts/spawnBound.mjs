import { spawn } from 'node:child_process';

/**
 * Starts a program that is told to end when this process ends, however suddenly. Only Linux can promise it.
 * @param {string} program
 * @param {string[]} argv
 * @param {import('node:child_process').SpawnOptions} options
 */
export function spawnBound(program, argv, options) {
  return process.platform === 'linux'
    ? spawn('setpriv', ['--pdeathsig', 'TERM', program, ...argv], options)
    : spawn(program, argv, options);
}
