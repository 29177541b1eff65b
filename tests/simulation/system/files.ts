import type { SimulatedDisk } from '../world/SimulatedDisk';
import { machine } from './machine';

// Replaces `node:fs` and `node:fs/promises`. When the host starts to use another function, the bundle fails to build.

type Operation = 'copyFile' | 'link' | 'open' | 'readFile' | 'rename' | 'rm' | 'stat' | 'writeFile';

const onDisk =
  (name: Operation) =>
  (...args: unknown[]) =>
    Reflect.apply(machine.disk[name], machine.disk, args) as ReturnType<SimulatedDisk[Operation]>;

export const copyFile = onDisk('copyFile');
export const link = onDisk('link');
export const open = onDisk('open');
export const readFile = onDisk('readFile');
export const rename = onDisk('rename');
export const rm = onDisk('rm');
export const stat = onDisk('stat');
export const writeFile = onDisk('writeFile');
export const existsSync = (path: string): boolean => machine.disk.has(path);
export async function access(path: string): Promise<void> {
  if (!machine.disk.has(path)) throw new Error('ENOENT');
}

/** The simulated disk has no folders, permissions or diagnostic log. */
const ignored = async (): Promise<void> => {};

export { ignored as appendFile, ignored as chmod, ignored as mkdir };
export const constants = {};
export const readdirSync = (): string[] => [];
export const readdir = async (): Promise<string[]> => [];
