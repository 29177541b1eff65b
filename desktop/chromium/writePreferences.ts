import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Null stands for a setting that is to be forgotten. */
type Preferences = { [name: string]: boolean | null | Preferences };

/** What the browser would offer or draw by itself, as its own settings call it. */
const preferences: Preferences = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  // The window manager's frame, which can be taken away, and not one that the browser draws into the window.
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  // The user says where a file goes, as in other programs.
  download: { prompt_for_download: true },
  // Sizes that pages were zoomed to: with all its keys off, an accident would stay for ever.
  partition: null,
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
};

/** Sets them in a profile that no browser has open, beside all that it keeps there itself. */
export function writePreferences(profile: string): void {
  const folder = join(profile, 'Default');
  const path = join(folder, 'Preferences');
  const present = readPreferences(path);
  const wanted = merged(present, preferences);
  if (JSON.stringify(wanted) === JSON.stringify(present)) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(path, JSON.stringify(wanted));
}

function readPreferences(path: string): Preferences {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    // A new profile, or one whose settings were lost: the browser fills in the rest.
    return {};
  }
}

function merged(present: Preferences, wanted: Preferences): Preferences {
  const result = { ...present };
  for (const [name, value] of Object.entries(wanted)) {
    const old = result[name];
    if (value === null) delete result[name];
    else if (typeof value === 'object')
      result[name] = merged(typeof old === 'object' && old ? old : {}, value);
    else result[name] = value;
  }
  return result;
}
