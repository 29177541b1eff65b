import { spawn } from 'node:child_process';

/**
 * Starts a program that ends with this process, however suddenly that ends. Only Linux can promise it.
 * @param {string} program
 * @param {string[]} argv
 * @param {import('node:child_process').SpawnOptions} options
 */
export function spawnBound(program, argv, options) {
  return process.platform === 'linux'
    ? spawn('setpriv', ['--pdeathsig', 'KILL', program, ...argv], options)
    : spawn(program, argv, options);
}
