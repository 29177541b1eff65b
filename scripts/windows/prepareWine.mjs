import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runQuietly } from '../runQuietly.mjs';
import { windowsCache } from './installForWindows.mjs';

/**
 * Makes the project's own Wine prefix, with workarounds for what Wine 8 lacks.
 * @returns {Promise<Record<string, string>>} the environment in which `wine` runs Node.js for Windows
 */
export async function prepareWine() {
  const prefix = join(windowsCache, 'prefix');
  const preload = join(windowsCache, 'preload.cjs');
  const environment = {
    WINEPREFIX: prefix,
    WINEDEBUG: '-all',
    WINEDLLOVERRIDES: 'mscoree,mshtml=',
    LC_ALL: 'C.UTF-8',
  };
  // Native modules import `ProcessPrng` from this library; it is forwarded to an equivalent.
  const library = join(prefix, 'drive_c/windows/system32/bcryptprimitives.dll');
  if (!existsSync(library)) {
    console.log('Making the Wine prefix');
    // Otherwise the prefix's Pictures and Documents would be links into this user's home.
    const HOME = join(windowsCache, 'home');
    await runQuietly(['wineboot', '-i'], { environment: { ...environment, HOME } });
    await runQuietly(['wine', 'winecfg', '-v', 'win10'], { environment });
    const exports = join(windowsCache, 'exports.def');
    writeFileSync(exports, 'LIBRARY bcryptprimitives.dll\nEXPORTS\nProcessPrng=advapi32.SystemFunction036\n');
    await runQuietly(['ld', '-m', 'i386pep', '--shared', '-e', '0', exports, '-o', library]);
  }
  // Wine refuses the keep-alive socket option, which fails every connection.
  writeFileSync(preload, "process.binding('tcp_wrap').TCP.prototype.setKeepAlive = () => 0;\n");
  return { ...environment, NODE_OPTIONS: `--no-deprecation -r "Z:${preload}"` };
}
