import { surroundings } from '../../base/surroundings';

// View settings belong to the computer, not to an account, and storage that fails never fails the editor.

export function readViewSetting(key: string): string | null {
  try {
    return surroundings.storage.getItem(key);
  } catch {
    return null;
  }
}

export function writeViewSetting(key: string, value: string | null): void {
  try {
    if (value === null) surroundings.storage.removeItem(key);
    else surroundings.storage.setItem(key, value);
  } catch {
    // The setting still applies until the editor closes.
  }
}
