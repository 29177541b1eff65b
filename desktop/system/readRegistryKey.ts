import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * The text values of a Windows registry key; empty when it can't be read. `reg export` writes UTF-16, whereas
 * `reg query` prints in the console's code page and garbles Chinese.
 */
export function readRegistryKey(key: string): Map<string, string> {
  let folder: string | undefined;
  try {
    folder = mkdtempSync(join(tmpdir(), 'registry-'));
    const file = join(folder, 'key.reg');
    execFileSync('reg', ['export', key, file, '/y'], { stdio: 'ignore' });
    return parseRegistryExport(readFileSync(file, 'utf16le'));
  } catch {
    return new Map();
  } finally {
    // Not awaited: a virus scanner may still be reading the file.
    if (folder) rm(folder, { recursive: true, force: true, maxRetries: 10 }).catch(() => {});
  }
}

/** Reads plain strings and expandable ones (`hex(2)`) of the first key; subkeys are ignored. */
export function parseRegistryExport(text: string): Map<string, string> {
  const firstKey = text.replace(/\\\r?\n\s*/g, '').split(/^\[/m)[1] ?? '';
  const values = new Map<string, string>();
  for (const [, name = '', plain, hex = ''] of firstKey.matchAll(
    /^"([^"]+)"=(?:"(.*)"|hex\(2\):([\da-f,]*))/gm,
  )) {
    const expandable = Buffer.from(hex.replaceAll(',', ''), 'hex').toString('utf16le').replaceAll('\0', '');
    values.set(name, plain?.replace(/\\(.)/g, '$1') ?? expandable);
  }
  return values;
}
