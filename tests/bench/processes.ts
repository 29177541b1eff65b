import { closeSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { errorCode } from '../../host/files/errorCode';

const PAGE_BYTES = 4096;

/**
 * What these processes hold together, in megabytes. A page of a program or library counts once and in full, also when
 * other processes use it too: by its share, the bench itself would carry half of the host's program.
 */
export function memoryOf(pids: number[]): number {
  const filePages = new Set<string>();
  let bytes = 0;
  for (const pid of pids) {
    try {
      const totals = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
      for (const [, kilobytes] of totals.matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm))
        bytes += Number(kilobytes) * 1024;
      for (const page of residentFilePages(pid)) filePages.add(page);
    } catch (error) {
      // Unless the process has ended meanwhile.
      if (!['ENOENT', 'ESRCH'].includes(errorCode(error))) throw error;
    }
  }
  return (bytes + filePages.size * PAGE_BYTES) / 2 ** 20;
}

/** Names each page by its file and its place in it. Shared memory has no file that exists. */
function* residentFilePages(pid: number): Generator<string> {
  const mappings = readFileSync(`/proc/${pid}/maps`, 'utf8').matchAll(
    /^(\w+)-(\w+) \S+ (\w+) \S+ \d+ +(\/.*)$/gm,
  );
  const pageMap = openSync(`/proc/${pid}/pagemap`, 'r');
  try {
    for (const [, start, end, offset, path = ''] of mappings) {
      if (/^\/(dev|memfd|SYSV)|\(deleted\)$/.test(path)) continue;
      const [first = 0, last = 0, place = 0] = [start, end, offset].map(
        (hex) => Number(`0x${hex}`) / PAGE_BYTES,
      );
      const entries = Buffer.alloc((last - first) * 8);
      readSync(pageMap, entries, 0, entries.length, first * 8);
      const presentAndOfFile = 0b1010_0000;
      for (let page = 0; page < last - first; page++) {
        if ((entries.readUInt8(page * 8 + 7) & presentAndOfFile) === presentAndOfFile)
          yield `${path}:${place + page}`;
      }
    }
  } finally {
    closeSync(pageMap);
  }
}

/** The milliseconds that a process's main thread has worked; 0 when it has ended. */
export function workTime(pid: number): number {
  try {
    return Number.parseInt(readFileSync(`/proc/${pid}/schedstat`, 'utf8'), 10) / 1e6;
  } catch {
    return 0;
  }
}

/** Waits until a program and all that it has started have next to nothing to do. */
export async function untilQuiet(root: number): Promise<void> {
  const pids = processTree(root);
  const worked = () => pids.reduce((sum, pid) => sum + workTime(pid), 0);
  for (let attempt = 0; attempt < 300; attempt++) {
    const before = worked();
    await wait(100);
    if (worked() - before < 5) return;
  }
  throw new Error('The program never comes to rest');
}

/** A process and all that it has started. */
export function processTree(root: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((pid) => {
      try {
        const text = readFileSync(`/proc/${pid}/stat`, 'utf8');
        return [Number(pid), Number(text.slice(text.lastIndexOf(')') + 2).split(' ')[1])] as const;
      } catch {
        return [Number(pid), 0] as const;
      }
    });
  const below = (pid: number): number[] => [
    pid,
    ...parents.filter(([, parent]) => parent === pid).flatMap(([child]) => below(child)),
  ];
  return below(root);
}
