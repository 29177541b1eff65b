/*
 * Finds the user's pictures, documents, downloads and application data folders by synchronous
 * reads of the environment, an XDG file or the registry. The Linux and Windows lookups answer
 * undefined when they find no entry, and the caller then falls back to an English name under the
 * home folder. Application data skips those lookups, and on Linux it also locates the file that
 * lists the other folders.
 */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StandardFolders } from '../Desktop';
import { readRegistryKey } from './readRegistryKey';

type FolderName = Parameters<StandardFolders['path']>[0];
type MediaFolder = 'pictures' | 'documents' | 'downloads';

/** The system's standard user folders. Usable before anything else has started. */
export function standardFolder(name: FolderName): string {
  const home = homedir();
  if (!home) throw new Error('The system names no home folder');
  if (name === 'applicationData') return applicationData(home);
  if (process.platform === 'darwin') return join(home, englishNames[name]);
  return (
    (process.platform === 'win32' ? windowsFolder(name) : linuxFolder(name, home)) ??
    join(home, englishNames[name])
  );
}

const englishNames: Record<MediaFolder, string> = {
  pictures: 'Pictures',
  documents: 'Documents',
  downloads: 'Downloads',
};

function applicationData(home: string): string {
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(home, 'AppData', 'Roaming');
  return process.env.XDG_CONFIG_HOME ?? join(home, '.config');
}

const linuxNames: Record<MediaFolder, string> = {
  pictures: 'XDG_PICTURES_DIR',
  documents: 'XDG_DOCUMENTS_DIR',
  downloads: 'XDG_DOWNLOAD_DIR',
};

/** Reads the XDG user directories, whose names are localised. */
function linuxFolder(name: MediaFolder, home: string): string | undefined {
  try {
    const list = readFileSync(join(applicationData(home), 'user-dirs.dirs'), 'utf8');
    const entry = new RegExp(`^${linuxNames[name]}="(.*)"`, 'm').exec(list)?.[1];
    // With the home `/home/ada`, `$HOME/Bilder/` becomes `/home/ada/Bilder`. The group before the
    // slash keeps a lone `/` from becoming empty.
    return entry?.replace(/^\$HOME/, home).replace(/(.)\/$/, '$1');
  } catch {
    return undefined;
  }
}

const windowsNames: Record<MediaFolder, string> = {
  pictures: 'My Pictures',
  documents: 'Personal',
  downloads: '{374DE290-123F-4565-9164-39C4925E467B}',
};

/**
 * Filled by the first lookup and kept until the process ends, so a folder moved later is found
 * only after a restart.
 */
let shellFolders: Map<string, string> | undefined;

/** The folders may have been moved, for example into a synchronised one. */
function windowsFolder(name: MediaFolder): string | undefined {
  shellFolders ??= readRegistryKey(
    'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders',
  );
  const value = shellFolders.get(windowsNames[name]);
  // An unset variable stays as written, while an empty value becomes undefined so that the
  // caller's `??` falls back.
  return (
    value?.replace(/%([^%]+)%/g, (whole, variable: string) => process.env[variable] ?? whole) || undefined
  );
}
